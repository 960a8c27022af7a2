import { webAddressIn } from '../webAddressIn.ts';
import { withoutWww } from '../withoutWww.ts';

/** The grain in which rows list their surfaces: an application, or a web page's host without "www.". */
export function surfaceKey(span: { surface_type?: string; surface_identity: string }): string {
  return span.surface_type === 'app' ? appKey(span.surface_identity) : webHostKey(span.surface_identity);
}

/** `surfaceKey` of an identity that was stored without its span. */
export function storedSurfaceKey(identity: string): string {
  return identity.startsWith('app:') ? appKey(identity) : webHostKey(identity);
}

function appKey(identity: string): string {
  return identity.split('#', 1)[0];
}

function webHostKey(identity: string): string {
  const address = webAddressIn(identity) ?? identity;
  return URL.canParse(address) ? withoutWww(new URL(address).hostname) : identity;
}

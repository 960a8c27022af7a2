import { normalizeUrl } from '@workmosaic/shared';
import { scrub } from './textScrub.ts';

/** An address as the inference log may hold it: without logins and secrets. */
export function loggableUrl(address: unknown): string | undefined {
  return typeof address === 'string' && address !== '' ? scrub(normalizeUrl(address)) : undefined;
}

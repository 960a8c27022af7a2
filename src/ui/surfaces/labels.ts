import { APP_DISPLAY_NAMES, remembered, withoutWww } from '@workmosaic/shared';
import type { SpanView } from '../../bridge/channels/timeline.ts';

/** A span as the background process hands it out: no title and no captured text. */
export type BlockSpan = SpanView;

const hostOfIdentity = remembered((identity) => URL.parse(identity)?.hostname);

/** The surface key of a span: "app:" and the application's name, or the web host. */
export function spanSurfaceKey(span: Pick<BlockSpan, 'surface_type' | 'surface_identity' | 'app'>): string {
  if (span.surface_type === 'app') return `app:${span.app}`;
  const identity = span.surface_identity ?? '';
  const host = hostOfIdentity(identity);
  if (host) return withoutWww(host);
  return withoutWww(identity.replace(/^https?:\/\//, '')).split('/', 1)[0] || span.app || 'web';
}

export function appDisplayName(name: string): string {
  const known = APP_DISPLAY_NAMES.get(name.toLowerCase());
  if (known) return known;
  return name === name.toLowerCase() ? name.charAt(0).toUpperCase() + name.slice(1) : name;
}

export const surfaceLabel = (key: string): string =>
  key.startsWith('app:') ? appDisplayName(key.slice('app:'.length)) : key;

/** The host of an address, with or without a scheme. */
export function hostFromUrl(text: string | null | undefined): string | null {
  if (!text) return null;
  const url = URL.parse(/^https?:\/\//i.test(text) ? text : `https://${text}`);
  return url && withoutWww(url.hostname);
}

/** 45s, 12m, 1h 30m */
export function formatSeconds(seconds: number): string {
  const whole = Math.max(0, Math.round(seconds));
  if (whole < 60) return `${whole}s`;
  // From `seconds`, not `whole`: rounded twice, the figure could differ from that of other places.
  const minutes = Math.round(seconds / 60);
  return minutes < 60 ? `${minutes}m` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
}

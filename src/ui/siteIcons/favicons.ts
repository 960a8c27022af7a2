/** The tones of a letter tile. */
export const FAVICON_TONES = ['a', 'b', 'c', 'd', 'e'] as const;
export type FaviconTone = (typeof FAVICON_TONES)[number];

/** Hosts and application names whose picture failed to load: none is asked for again while the page lives. */
export const FAILED_FAVICON_HOSTS = new Set<string>();
export const FAILED_APP_ICONS = new Set<string>();

/** The same tone for the same label, everywhere. */
export function faviconTone(label: string): FaviconTone {
  let hash = 0;
  for (let index = 0; index < label.length; index++) {
    hash = (Math.imul(hash, 31) + label.charCodeAt(index)) | 0;
  }
  return FAVICON_TONES[Math.abs(hash) % FAVICON_TONES.length];
}

export const faviconLetter = (label: string): string => [...label][0]?.toLowerCase() ?? '·';

const LOCAL_NAME =
  /^[^.]+$|^\[|^[\d.]+$|\.(?:local|localhost|internal|intranet|private|corp|home|lan|test|home\.arpa)$|(?:^|\.)fritz\.box$/;

/** Whether a host may be known outside this network. Of a device or an intranet no service has a picture. */
export const isPublicHost = (host: string): boolean => !LOCAL_NAME.test(host.toLowerCase());

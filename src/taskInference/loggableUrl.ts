import { matchesAnyBlockPattern, normalizeUrl } from '@workmosaic/shared';
import { scrub } from './textScrub.ts';

/**
 * An address as the inference log may hold it: without logins and secrets, and none at all for a site that the
 * person excluded from tracking.
 */
export function loggableUrl(address: unknown, excludedSites: unknown): string | undefined {
  if (typeof address !== 'string' || address === '') return undefined;
  if (Array.isArray(excludedSites) && matchesAnyBlockPattern(address, excludedSites)) return undefined;
  return scrub(normalizeUrl(address));
}

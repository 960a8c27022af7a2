import { isHttpUrl, normalizeBlockPattern, WEBSITE_HOST_PATTERN } from '@workmosaic/shared';

export { isHttpUrl, normalizeBlockPattern };

/** An ending that shows a typed text to hold a site, wherever it stands. */
export const KNOWN_TLD_PATTERN = /\.(?:com|org|net|io|co|app|dev|gg|tv|xyz|so|ai|me|us|uk|de|jp)\b/i;

/** Whether a text holds a site, where a distraction described in words is expected. */
export const hasKnownTld = (text: string): boolean => KNOWN_TLD_PATTERN.test(text.trim());

/** Whether the whole text, as it stands, is a host. */
export const isDomainName = (text: string): boolean => WEBSITE_HOST_PATTERN.test(text.toLowerCase());

/** The host of a typed site, without any path. */
export const normalizeSiteInput = (text: string): string | null =>
  normalizeBlockPattern(text)?.split('/', 1)[0] ?? null;

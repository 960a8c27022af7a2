import { normalizeBlockPattern, WEBSITE_HOST_PATTERN, websiteHostPart } from '@workmosaic/shared';

/** Whether a typed text names a website's host, with or without a scheme and a path. */
export function isWebsiteDomain(text: string): boolean {
  return WEBSITE_HOST_PATTERN.test(websiteHostPart(text));
}

/** The bare host of a typed website, the form of the website allowlist. */
export function normalizeWebsiteInput(text: string): string {
  return websiteHostPart(text);
}

/** The stored form of a static block rule: a website's pattern, else an application's lower-case name. */
export function _canonicalStaticEntry(text: string): string | null {
  const trimmed = text.trim();
  return trimmed === '' ? null : (normalizeBlockPattern(trimmed) ?? trimmed.toLowerCase());
}

/** The list without an entry, also where an earlier version stored it in another form than today's. */
export function withoutStaticEntry(list: readonly string[], text: string): string[] {
  const canonical = _canonicalStaticEntry(text);
  const typed = text.trim().toLowerCase();
  return list.filter((entry) => entry !== canonical && entry.toLowerCase() !== typed);
}

export function indexIgnoringCase(list: readonly string[], text: string): number {
  const wanted = text.toLowerCase();
  return list.findIndex((entry) => entry.toLowerCase() === wanted);
}

import { withoutWww } from '../withoutWww.ts';

interface Place {
  host: string;
  /** The path between two slashes, "/" for the whole host. */
  path: string;
}

/**
 * Whether an address falls under one of the patterns, each a host or a host with a path as `normalizeBlockPattern`
 * gives them. A host covers its subdomains, a path its sub-paths; names of applications match nothing.
 */
export function matchesAnyBlockPattern(address: string, patterns: readonly string[]): boolean {
  const page = patterns.length > 0 ? placeOf(address) : null;
  return page !== null && patterns.some((pattern) => covers(placeOf(pattern), page));
}

function covers(pattern: Place | null, page: Place): boolean {
  if (!pattern) return false;
  // A name without a dot is one host, never a whole top-level domain.
  const isHostCovered =
    page.host === pattern.host || (pattern.host.includes('.') && page.host.endsWith(`.${pattern.host}`));
  return isHostCovered && page.path.startsWith(pattern.path);
}

function placeOf(text: unknown): Place | null {
  if (typeof text !== 'string' || text === '') return null;
  const address = /^[a-z][a-z0-9+.-]*:\/\//i.test(text) ? text : `https://${text}`;
  if (!URL.canParse(address)) return null;
  const { hostname, pathname } = new URL(address);
  const host = withoutWww(hostname.toLowerCase()).replace(/\.$/, '');
  const segments = pathname.toLowerCase().split('/').filter(Boolean);
  return host === '' ? null : { host, path: ['', ...segments, ''].join('/') };
}

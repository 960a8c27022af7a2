import { remembered } from '../remembered.ts';
import { webAddressIn } from '../webAddressIn.ts';
import { withoutWww } from '../withoutWww.ts';

interface Place {
  host: string;
  /** Null where none is named: a pattern then covers every port, and a host alone may have been on any. */
  port: string | null;
  /** The path between two slashes, "/" for the whole host. */
  path: string;
}

/**
 * Whether an address falls under one of the patterns, each a host, a host with a port or a host with a path. A host
 * covers its subdomains, a path its sub-paths; names of applications match nothing.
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
  const isPortCovered = pattern.port === null || page.port === null || page.port === pattern.port;
  return isHostCovered && isPortCovered && page.path.startsWith(pattern.path);
}

const placeOf = remembered((text: unknown): Place | null => {
  if (typeof text !== 'string' || text === '') return null;
  const hasScheme = /^[a-z][a-z0-9+.-]*:\/\//i.test(text);
  const address = webAddressIn(text) ?? (hasScheme ? text : `https://${text}`);
  if (!URL.canParse(address)) return null;
  const { protocol, hostname, port, pathname } = new URL(address);
  const host = withoutWww(hostname.toLowerCase()).replace(/\.$/, '');
  const segments = pathname.toLowerCase().split('/').filter(Boolean);
  const knownPort = port || (address === text ? (DEFAULT_PORTS.get(protocol) ?? null) : null);
  return host === '' ? null : { host, port: knownPort, path: ['', ...segments, ''].join('/') };
});

const DEFAULT_PORTS: ReadonlyMap<string, string> = new Map([
  ['http:', '80'],
  ['https:', '443'],
]);

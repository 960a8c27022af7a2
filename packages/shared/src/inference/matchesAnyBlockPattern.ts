/**
 * Whether an address falls under one of the patterns, each a host or a host with a path as `normalizeBlockPattern`
 * gives them. A host covers its subdomains, a path its sub-paths.
 */
export function matchesAnyBlockPattern(address: string, patterns: readonly string[]): boolean {
  if (patterns.length === 0) return false;
  const page = parseWebAddress(address);
  if (!page) return false;
  const host = page.hostname.toLowerCase().replace(/\.+$/, '');
  const path = `/${page.pathname.toLowerCase().split('/').filter(Boolean).join('/')}/`;
  return patterns.some((pattern) => {
    if (typeof pattern !== 'string' || pattern === '') return false;
    const slash = pattern.indexOf('/');
    const patternHost = slash < 0 ? pattern : pattern.slice(0, slash);
    if (host !== patternHost && !host.endsWith(`.${patternHost}`)) return false;
    return slash < 0 || path.startsWith(`${pattern.slice(slash)}/`);
  });
}

function parseWebAddress(address: string): URL | null {
  const withScheme = /^[a-z][a-z0-9+.-]*:\/\//i.test(address) ? address : `https://${address}`;
  return URL.canParse(withScheme) ? new URL(withScheme) : null;
}

import { fileURLToPath } from 'node:url';

/**
 * Whether two addresses lead to the same document, whatever their query and route. Files are compared by their paths,
 * because one path has several addresses: a browser leaves characters as they are that Node encodes.
 */
export function isSamePage(
  url: string,
  other: string,
  ignoresFileCase = process.platform === 'win32',
): boolean {
  const [page, otherPage] = [url, other].map((address) => documentOf(address, ignoresFileCase));
  return page !== null && page === otherPage;
}

function documentOf(address: string, ignoresFileCase: boolean): string | null {
  try {
    const { protocol, href } = new URL(address);
    if (protocol !== 'file:') return href.replace(/[?#].*/s, '');
    const path = fileURLToPath(href);
    return ignoresFileCase ? path.toLowerCase() : path;
  } catch {
    return null;
  }
}

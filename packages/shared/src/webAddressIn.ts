/**
 * The web address that a text begins with, or that an address of the browser's own shows: the source of a page, its
 * reader view, a document in a viewer. Null where there is none.
 */
export function webAddressIn(address: string): string | null {
  if (/^https?:\/\//i.test(address)) return address;
  if (!/^[a-z][a-z0-9+.-]*:/i.test(address)) return null;
  return /https?:(?:\/\/|%2f%2f)\S*/i.exec(address.replace(/%3a/gi, ':'))?.[0].replace(/%2f/gi, '/') ?? null;
}

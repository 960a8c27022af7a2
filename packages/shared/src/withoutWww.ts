/** A host, or a text that begins with one, without its leading "www.". */
export function withoutWww(host: string): string {
  return host.replace(/^www\./, '');
}

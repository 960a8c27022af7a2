/** Whether two addresses lead to the same document, whatever their query and route. */
export function isSamePage(url: string, other: string): boolean {
  const documentOf = (address: string) => address.replace(/[?#].*/s, '');
  return (
    URL.canParse(url) &&
    URL.canParse(other) &&
    documentOf(new URL(url).href) === documentOf(new URL(other).href)
  );
}

/** Orders texts by code unit: the same on every machine, whatever language it speaks. */
export function byText(a: string, b: string): number {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}

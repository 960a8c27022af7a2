/** The first `cap` characters of a text. Never ends in half a surrogate pair, which not every JSON parser accepts. */
export function cutText(text: string, cap: number): string {
  return text.slice(0, cap).replace(/[\uD800-\uDBFF]$/, '');
}

/** The head of a text, never ending in half a character: not every reader of JSON takes one. */
export function cutText(text: string, cap: number): string {
  return text.slice(0, cap).replace(/[\uD800-\uDBFF]$/, '');
}

/** A text with each run of white space as one blank, and none at its ends. */
export function oneLine(text: string): string {
  // Single blanks are left alone: most texts then need no copy.
  return text.replace(/\s{2,}|[^\S ]/g, ' ').trim();
}

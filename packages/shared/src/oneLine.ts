/** Every run of white space as one blank, and none at the ends. */
export function oneLine(text: string): string {
  // Single blanks are left where they are: most texts then need no copy.
  return text.replace(/\s{2,}|[^\S ]/g, ' ').trim();
}

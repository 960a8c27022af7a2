export type NotesBlock = { kind: 'heading' | 'paragraph'; text: string } | { kind: 'list'; items: string[] };

/** Left out: readers inside the program have the update already. */
const RELEASE_NOTES_CUT_PATTERN = /\n### +Getting the update[\s\S]*/i;
const HEADING = /^#{1,4} +(.*)/;
const BULLET = /^[*-] +(.*)/;

export function parseReleaseNotes(markdown: string): NotesBlock[] {
  const blocks: NotesBlock[] = [];
  /** The paragraph or list that the next line may continue. */
  let open: NotesBlock | undefined;
  const begin = (block: NotesBlock) => {
    blocks.push(block);
    return block;
  };
  for (const rawLine of markdown.replace(RELEASE_NOTES_CUT_PATTERN, '').split('\n')) {
    const line = rawLine.trim();
    const heading = HEADING.exec(line)?.[1];
    const item = BULLET.exec(line)?.[1];
    if (!line || heading) {
      if (heading) begin({ kind: 'heading', text: heading });
      open = undefined;
    } else if (item) {
      if (open?.kind === 'list') open.items.push(item);
      else open = begin({ kind: 'list', items: [item] });
    } else if (open?.kind === 'paragraph') open.text += ` ${line}`;
    else open = begin({ kind: 'paragraph', text: line });
  }
  return blocks;
}

import { oneLine } from './oneLine.ts';

/** An address that readers make a link of, though nothing marks it as one. */
const BARE_ADDRESS = String.raw`\b(?:(?:https?|ftp):\/\/|www\.)[^\s<]+`;

/**
 * What begins or ends emphasis. An underscore between letters of one word never does, nor an asterisk between blanks;
 * and a tilde that strikes out needs another one that ends it. The sign itself is sought first: that is much faster.
 */
const EMPHASIS = String.raw`_(?:(?<![\p{L}\p{N}]_)|(?![\p{L}\p{N}]))|\*(?:(?<=\S\*)|(?=\S))|~(?<=\S~)`;

const marksOf = (marks: string) => ({
  all: new RegExp(marks, 'gu'),
  orAddress: new RegExp(`(${BARE_ADDRESS})|${marks}`, 'giu'),
});
const TEXT_MARKS = marksOf(String.raw`[\\\x60]|\](?=\()|${EMPHASIS}`);
const LINK_MARKS = marksOf(String.raw`[\\\x60[\]]|${EMPHASIS}`);

/** A quotation, heading, list, rule or the definition of a link. */
const BLOCK_START = /^(?=>|#{1,6}(?: |$)|[-+*](?: |$)|=+$|([-*_])(?: ?\1)+$|\[.*\]:)/;

const inAddress = (mark: string): string => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`;

function escaped(text: string, marks: typeof TEXT_MARKS): string {
  const plain = oneLine(text).replace(marks.orAddress, (piece, address?: string) =>
    address ? address.replace(marks.all, inAddress) : `\\${piece}`,
  );
  // Some readers print a backslash before it, and a bare address takes the backslash in and lets the tag pass.
  return plain.replaceAll('<', '&lt;');
}

/** A title or a name as Markdown text on one line, which prints as it is. It can write neither HTML nor a link. */
export const markdownText = (text: string): string => escaped(text, TEXT_MARKS);

/**
 * `markdownText` for the beginning of a line. It begins no block there: a block of code would take in all that
 * follows.
 */
export const markdownLine = (text: string): string =>
  markdownText(text)
    .replace(BLOCK_START, '\\')
    .replace(/^\d{1,9}(?=[.)](?: |$))/, '$&\\');

/** `markdownText` for a cell of a table. */
export const markdownCell = (text: string): string => markdownText(text).replaceAll('|', '\\|');

export function markdownLink(text: string, url: string): string {
  const address = url.replace(/[\r\n]/g, '').replace(/[\\`<>"]/g, inAddress);
  return `[${escaped(text, LINK_MARKS)}](${/[()\s]/.test(address) ? `<${address}>` : address})`;
}

import { oneLine } from './oneLine.ts';

/**
 * Pieces of code between backticks, and single backticks. A single one has to be escaped: together with the next
 * backtick in the line it would turn all between them, such as a link, into code.
 */
const BACKTICKS = /(?<!`)(`+)(?!`).*?(?<!`)\1(?!`)|`/g;
/** A code block, quotation, heading, list, rule or the definition of a link. */
const BLOCK_START = /^(?=~{3}|>|#{1,6} |[-+*] |=+$|([-*_])(?: ?\1)+$|\[.*\]:)/;

const escaped = (text: string, marks: RegExp): string =>
  oneLine(text)
    .replace(marks, '\\$&')
    .replace(BACKTICKS, (match, opening) => (opening ? match : '\\`'));

/** A title or a name as Markdown text on one line. It can write neither HTML nor a link. */
export const markdownText = (text: string): string => escaped(text, /[\\<]|\](?=\()/g);

/**
 * `markdownText` for the beginning of a line. It begins no block there: a block of code would take in all that
 * follows.
 */
export const markdownLine = (text: string): string => markdownText(text).replace(BLOCK_START, '\\');

/** `markdownText` for a cell of a table. */
export const markdownCell = (text: string): string => markdownText(text).replaceAll('|', '\\|');

export function markdownLink(text: string, url: string): string {
  const address = url
    .replace(/[\r\n]/g, '')
    .replaceAll('`', '%60')
    .replace(/[\\<>]/g, '\\$&');
  return `[${escaped(text, /[\\<[\]]/g)}](${/[()\s]/.test(address) ? `<${address}>` : address})`;
}

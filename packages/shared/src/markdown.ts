import { oneLine } from './oneLine.ts';

/** Pairs enclose code; a lone one would pair with the next in the line, and take in the link between them. */
const BACKTICKS = /(?<!`)(`+)(?!`).*?(?<!`)\1(?!`)|`/g;
/** A code block, quotation, heading, list, rule or the definition of a link. */
const BLOCK_START = /^(?=~{3}|>|#{1,6} |[-+*] |=+$|([-*_])(?: ?\1)+$|\[.*\]:)/;

const escaped = (text: string, marks: RegExp): string =>
  oneLine(text)
    .replace(marks, '\\$&')
    .replace(BACKTICKS, (match, opening) => (opening ? match : '\\`'));

/** A title or a name as Markdown text on one line. It can write neither HTML nor a link. */
export const markdownText = (text: string): string => escaped(text, /[\\<]|\](?=\()/g);

/** The same at the beginning of a line, where it begins no block either: one of code would take in all that follows. */
export const markdownLine = (text: string): string => markdownText(text).replace(BLOCK_START, '\\');

/** The same within a row of a table. */
export const markdownCell = (text: string): string => markdownText(text).replaceAll('|', '\\|');

export function markdownLink(text: string, url: string): string {
  const address = url
    .replace(/[\r\n]/g, '')
    .replaceAll('`', '%60')
    .replace(/[\\<>]/g, '\\$&');
  return `[${escaped(text, /[\\<[\]]/g)}](${/[()\s]/.test(address) ? `<${address}>` : address})`;
}

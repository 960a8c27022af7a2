import { oneLine } from './oneLine.ts';

/** A title or a name as Markdown text on one line. It can write neither HTML nor a link. */
export function markdownText(text: string): string {
  return oneLine(text).replace(/[\\<]|\](?=\()/g, '\\$&');
}

/** The same within a row of a table. */
export const markdownCell = (text: string): string => markdownText(text).replaceAll('|', '\\|');

export function markdownLink(text: string, url: string): string {
  const label = oneLine(text).replace(/[\\<[\]]/g, '\\$&');
  const address = url.replace(/[\r\n]/g, '').replace(/[\\<>]/g, '\\$&');
  return `[${label}](${/[()\s]/.test(address) ? `<${address}>` : address})`;
}

import { setImmediate as nextTurn } from 'node:timers/promises';

const [QUOTE, BACKSLASH, COMMA, LIST_START, BLANK] = Buffer.from('"\\,[ ');
const [OPENING, CLOSING] = ['[{', ']}'].map((brackets) => new Set(Buffer.from(brackets)));
const BYTES_A_TURN = 1024 * 1024;

/**
 * A JSON list, parsed item by item as it arrives. Parsing tens of megabytes in one go would hold up everything else
 * that the process does. Fails on what is no list, and on one that is cut off.
 */
export async function readJsonList(chunks: AsyncIterable<Uint8Array>): Promise<unknown[]> {
  const items: unknown[] = [];
  let parts: Uint8Array[] = [];
  let depth = 0;
  let isInText = false;
  /**
   * The position of the next byte to look at. After a chunk that ends in a backslash it is 1: the escaped character
   * comes first in the next chunk.
   */
  let at = 0;
  let bytesThisTurn = 0;
  for await (const chunk of chunks) {
    const bytes = Buffer.from(chunk.buffer, chunk.byteOffset, chunk.byteLength);
    let itemStart = 0;
    let backslash = -1;
    const next = (byte: number) => (bytes.indexOf(byte, at) + 1 || bytes.length + 1) - 1;
    for (; at < bytes.length; at++) {
      if (isInText) {
        if (backslash < at) backslash = next(BACKSLASH);
        at = Math.min(next(QUOTE), backslash);
        if (at === bytes.length) break;
        if (at === backslash) at++;
        else isInText = false;
      } else if (depth === 0) {
        if (bytes[at] === LIST_START) [depth, itemStart, parts] = [1, at + 1, []];
        else if (bytes[at] > BLANK) throw new Error('The answer is no list');
      } else if (depth === 1 && (bytes[at] === COMMA || CLOSING.has(bytes[at]))) {
        const text = Buffer.concat([...parts, bytes.subarray(itemStart, at)]).toString();
        if (text.trim() !== '') items.push(JSON.parse(text));
        if (bytes[at] !== COMMA) return items;
        [itemStart, parts] = [at + 1, []];
      } else if (bytes[at] === QUOTE) isInText = true;
      else depth += Number(OPENING.has(bytes[at])) - Number(CLOSING.has(bytes[at]));
    }
    at -= bytes.length;
    parts.push(bytes.subarray(itemStart));
    bytesThisTurn += bytes.length;
    if (bytesThisTurn >= BYTES_A_TURN) {
      bytesThisTurn = 0;
      await nextTurn();
    }
  }
  throw new Error('The list is cut off');
}

import { join } from 'node:path';
import { inflateSync } from 'node:zlib';
import { type Allowance, followLinks, readFoundBytes } from './foundFiles.ts';
import type { ReflogEntry } from './reflog.ts';

/** Of the one version of the format with ids of 20 bytes. Another has longer ids. */
const VERSION = 1;
const HEADER_BYTES = 24;
const FOOTER_BYTES = 68;
/** Where the footer tells the position of the first block of reflogs. */
const LOG_POSITION = HEADER_BYTES + 24;
const LOG_BLOCK = 'g'.charCodeAt(0);
const ID_BYTES = 20;
const TABLE_NAME = /^[\w.-]+\.ref$/;

/** One entry, or null where an entry of an earlier table was deleted. */
type Logged = { ref: string; index: bigint; entry: ReflogEntry | null };

/**
 * The reflogs of a repository, or of one of its worktrees, that keeps them in tables instead of one file each: by ref, in
 * the order in which they were written. Git itself would read the repository's settings too, and do what they say. Fails
 * while git replaces a table.
 */
export async function readReftable(
  gitDir: string,
  allowance: Allowance,
): Promise<Map<string, ReflogEntry[]>> {
  const latest = new Map<string, Logged>();
  const folder = await followLinks(join(gitDir, 'reftable'));
  const list = folder && (await readFoundBytes(join(folder, 'tables.list'), allowance));
  const names = list ? list.toString().split('\n') : [];
  for (const name of names.filter((each) => TABLE_NAME.test(each))) {
    const table = await readFoundBytes(join(folder!, name), allowance);
    if (allowance.bytes < 0) break;
    if (!table) throw new Error('A table of the reflogs has gone');
    for (const logged of entriesOf(table, allowance)) latest.set(`${logged.ref}\0${logged.index}`, logged);
  }
  const reflogs = new Map<string, ReflogEntry[]>();
  for (const { ref, entry } of [...latest.values()].sort((a, b) => (a.index < b.index ? -1 : 1))) {
    if (!entry) continue;
    const entries = reflogs.get(ref);
    if (entries) entries.push(entry);
    else reflogs.set(ref, [entry]);
  }
  return reflogs;
}

function* entriesOf(table: Buffer, allowance: Allowance): Generator<Logged> {
  const footer = table.length - FOOTER_BYTES;
  if (footer < HEADER_BYTES || table.toString('latin1', 0, 4) !== 'REFT' || table[4] !== VERSION) return;
  // A table that holds nothing else begins with them, and then its footer names no position.
  let at = Number(table.readBigUInt64BE(footer + LOG_POSITION)) || HEADER_BYTES;
  while (at < footer && table[at] === LOG_BLOCK) {
    const length = table.readUIntBE(at + 1, 3);
    allowance.bytes -= length;
    if (allowance.bytes < 0) return;
    const { buffer, engine } = inflateSync(table.subarray(at + 4, footer), {
      info: true,
      maxOutputLength: length,
    }) as unknown as { buffer: Buffer; engine: { bytesWritten: number } };
    yield* recordsOf(buffer);
    at += 4 + engine.bytesWritten;
  }
}

function* recordsOf(block: Buffer): Generator<Logged> {
  let at = 0;
  function bytes(length: number): Buffer {
    at += length;
    return block.subarray(at - length, at);
  }
  function number(): number {
    let value = block[at] & 0x7f;
    while (block[at++] & 0x80) value = (value + 1) * 128 + (block[at] & 0x7f);
    return value;
  }
  const text = () => bytes(number()).toString();
  const id = () => bytes(ID_BYTES).toString('hex');

  // Behind the records stand the positions of some of them, and how many those are.
  const end = block.length - 2 - 3 * block.readUInt16BE(block.length - 2);
  let key = Buffer.alloc(0);
  while (at < end) {
    const shared = number();
    const rest = number();
    key = Buffer.concat([key.subarray(0, shared), bytes(rest >> 3)]);
    const ref = key.toString('utf8', 0, key.length - 9);
    // Counted down, so that the newest comes first.
    const index = ~key.readBigUInt64BE(key.length - 8) & 0xffff_ffff_ffff_ffffn;
    if ((rest & 7) === 0) {
      yield { ref, index, entry: null };
      continue;
    }
    const [old, next, actor, email, seconds] = [id(), id(), text(), text(), number()];
    bytes(2); // The time zone.
    yield { ref, index, entry: { old, next, actor, email, ts: seconds * 1000, msg: text().trimEnd() } };
  }
}

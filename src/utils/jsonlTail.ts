import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';

/** How much of a log one read takes at most, unless its caller asks for less. */
export const JSONL_READ_CAP_BYTES = 8 * 1024 * 1024;

const AGE_PROBE_BYTES = 8 * 1024;
/** A batch of this size is parsed in a few milliseconds. */
const BATCH_BYTES = 256 * 1024;

export interface TailLinesOptions {
  capBytes?: number;
}

export interface TailEventsOptions extends TailLinesOptions {
  /** Epoch ms; records without a numeric `ts`, or with an older one, are left out. */
  sinceTs?: number;
}

export type JsonlRecord = Record<string, unknown>;

export interface TailEvents {
  /** Oldest first. */
  events: JsonlRecord[];
  /** Lines that are no JSON. */
  skipped: number;
}

/** The complete lines among a file's last bytes, oldest first; none when the file cannot be read. */
export function readTailLines(filePath: string, options: TailLinesOptions = {}): string[] {
  let file: number | undefined;
  try {
    file = openSync(filePath, 'r');
    const { size } = fstatSync(file);
    const tail = tailBuffer(size, options);
    const bytesRead = readSync(file, tail, 0, tail.length, size - tail.length);
    return completeLines(tail.subarray(0, bytesRead), tail.length < size);
  } catch {
    return [];
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

/** `readTailLines` without blocking the event loop, for the megabytes that a report reads. */
export async function readTailLinesAsync(
  filePath: string,
  options: TailLinesOptions = {},
): Promise<string[]> {
  try {
    const file = await open(filePath, 'r');
    try {
      const { size } = await file.stat();
      const tail = tailBuffer(size, options);
      const { bytesRead } = await file.read(tail, 0, tail.length, size - tail.length);
      return completeLines(tail.subarray(0, bytesRead), tail.length < size);
    } finally {
      await file.close();
    }
  } catch {
    return [];
  }
}

export function readTailEvents(filePath: string, options: TailEventsOptions = {}): TailEvents {
  return parseEvents(readTailLines(filePath, options), options.sinceTs);
}

export async function readTailEventsAsync(
  filePath: string,
  options: TailEventsOptions = {},
): Promise<TailEvents> {
  return parseEvents(await readTailLinesAsync(filePath, options), options.sinceTs);
}

/**
 * A file's last records in batches, oldest first, with a turn of the event loop before each: for tails whose parsing
 * in one go would hold up the process. Unlike the other readers it fails when the file cannot be read. With
 * `only`, lines that don't match it are not even parsed. With `anyOf`, batches that hold none of its texts are left out,
 * which takes a tenth of the time.
 */
export async function* tailEventBatches(
  filePath: string,
  {
    capBytes = JSONL_READ_CAP_BYTES,
    sinceTs,
    only,
    anyOf,
  }: TailEventsOptions & { only?: Pick<RegExp, 'test'>; anyOf?: readonly string[] } = {},
): AsyncGenerator<TailEvents> {
  const file = await open(filePath, 'r');
  try {
    const { size } = await file.stat();
    const bytes = sinceTs === undefined ? capBytes : await bytesSince(file, size, capBytes, sinceTs);
    let position = Math.max(0, size - bytes);
    // Few of these are parsed.
    const batchBytes = anyOf ? 4 * BATCH_BYTES : BATCH_BYTES;
    let startsInsideLine = position > 0;
    let unfinished = Buffer.alloc(0);
    while (position < size) {
      const piece = Buffer.allocUnsafe(Math.min(batchBytes, size - position));
      const { bytesRead } = await file.read(piece, 0, piece.length, position);
      position = bytesRead === 0 ? size : position + bytesRead;
      const read = Buffer.concat([unfinished, piece.subarray(0, bytesRead)]);
      const end = position < size ? read.lastIndexOf(0x0a) + 1 : read.length;
      unfinished = read.subarray(end);
      if (end === 0) continue;
      const batch = read.subarray(0, end);
      if (!anyOf || anyOf.some((text) => batch.includes(text))) {
        const lines = completeLines(batch, startsInsideLine);
        yield parseEvents(only ? lines.filter((line) => only.test(line)) : lines, sinceTs);
      }
      startsInsideLine = false;
    }
  } finally {
    await file.close();
  }
}

/**
 * How far back a time lies in a file whose records follow each other in time, about: twice as far as the first record
 * that is older.
 */
async function bytesSince(
  file: FileHandle,
  size: number,
  capBytes: number,
  sinceTs: number,
): Promise<number> {
  const probe = Buffer.alloc(AGE_PROBE_BYTES);
  for (let back = BATCH_BYTES; back < Math.min(size, capBytes); back *= 2) {
    const { bytesRead } = await file.read(probe, 0, probe.length, size - back);
    const [first] = completeLines(probe.subarray(0, bytesRead), true);
    const ts = timeOf(parse(first ?? ''));
    if (ts !== null && ts < sinceTs) return Math.min(2 * back, capBytes);
  }
  return capBytes;
}

/** The time of the newest record near the end of the file, or null when none there carries one. */
export function lastEventTs(filePath: string): number | null {
  const lines = readTailLines(filePath, { capBytes: AGE_PROBE_BYTES });
  for (const line of lines.reverse()) {
    const ts = timeOf(parse(line));
    if (ts !== null) return ts;
  }
  return null;
}

/** Whether the file's last line was cut off, as by a process that was killed or a disk that ran full. */
export function endsInsideLine(path: string): boolean {
  let file: number | undefined;
  try {
    file = openSync(path, 'r');
    const { size } = fstatSync(file);
    if (size === 0) return false;
    const last = Buffer.alloc(1);
    readSync(file, last, 0, 1, size - 1);
    return last[0] !== 0x0a;
  } catch {
    return false;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

function tailBuffer(fileSize: number, { capBytes = JSONL_READ_CAP_BYTES }: TailLinesOptions): Buffer {
  return Buffer.alloc(Math.min(fileSize, capBytes));
}

/** A window that starts inside the file starts inside a line, as far as anybody can tell. */
function completeLines(bytes: Buffer, startsInsideFile: boolean): string[] {
  const pieces = bytes.toString('utf8').split('\n');
  if (startsInsideFile) pieces.shift();
  return pieces.filter((piece) => piece !== '');
}

function parseEvents(lines: string[], sinceTs: number | undefined): TailEvents {
  const events: JsonlRecord[] = [];
  let skipped = 0;
  for (const line of lines) {
    const record = parse(line);
    if (record === undefined) {
      skipped += 1;
      continue;
    }
    const ts = timeOf(record);
    if (sinceTs === undefined || (ts !== null && ts >= sinceTs)) events.push(record as JsonlRecord);
  }
  return { events, skipped };
}

function parse(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return undefined;
  }
}

function timeOf(record: unknown): number | null {
  const ts = (record as { ts?: unknown } | null | undefined)?.ts;
  return typeof ts === 'number' ? ts : null;
}

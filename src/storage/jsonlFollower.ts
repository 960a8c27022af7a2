import { closeSync, fstatSync, openSync, readSync, statSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { isMissing } from '../utils/heldFiles.ts';

/** Larger pieces are slower: their text no longer fits where V8 keeps short-lived values. */
const CHUNK_BYTES = 64 * 1024;
/** The file's end with which reading begins, and each piece before it. Parsed in some milliseconds. */
export const PIECE_BYTES = 128 * 1024;
const LINE_FEED = 0x0a;

export interface JsonlReader {
  onRecord: (record: object) => void;
  /** The file is gone or was begun anew: everything taken from it is void. */
  onReset: () => void;
}

/**
 * Follows a JSONL file that only grows, from near its end on: a read after an append costs what was appended, however
 * large the file. What stands before is read by `readBack`, as far as it is wanted. Lines that are no JSON object,
 * such as the torn end that a crash left, are passed over.
 */
export class JsonlFollower {
  readonly #filePath: string;
  readonly #reader: JsonlReader;
  /** Where reading began, or how far back it has come since. Null before the first read. */
  #firstByte: number | null = null;
  /** Everything before this byte has been handed on. */
  #parsedBytes = 0;
  /** The file's size when its end was last reached; -1 while there is more to read. */
  #seenBytes = -1;
  #warming: Promise<void> | null = null;

  constructor(filePath: string, reader: JsonlReader) {
    this.#filePath = filePath;
    this.#reader = reader;
  }

  /** Where the lines stand that are being handed on, or where the next ones will. */
  get position(): number {
    return this.#parsedBytes;
  }

  /** Nothing stands before what was read. */
  get hasReadAll(): boolean {
    return !this.#firstByte;
  }

  /** Hands out the piece before what was read so far, oldest record first; null where there is none. */
  readBack(): { startByte: number; records: object[] } | null {
    if (!this.#firstByte) return null;
    const file = openSync(this.#filePath, 'r');
    try {
      for (let length = PIECE_BYTES; ; length *= 4) {
        const from = Math.max(0, this.#firstByte - length);
        const piece = Buffer.allocUnsafe(this.#firstByte - from);
        readSync(file, piece, 0, piece.length, from);
        const start = from === 0 ? 0 : piece.indexOf(LINE_FEED) + 1;
        if (from > 0 && (start === 0 || start === piece.length)) continue;
        this.#firstByte = from + start;
        const lines = piece.toString('utf8', start).split('\n');
        return { startByte: this.#firstByte, records: lines.flatMap((line) => recordOf(line) ?? []) };
      }
    } finally {
      closeSync(file);
    }
  }

  /** Has `readBack` begin at a byte again, because what was read before it is forgotten. */
  forgetBefore(byte: number): void {
    this.#firstByte = byte;
  }

  /** Reads what was added since the last time. Throws when the file exists and can't be read. */
  catchUp(): void {
    let size = Number.POSITIVE_INFINITY;
    try {
      size = statSync(this.#filePath).size;
      if (size === this.#seenBytes) return;
      this.#resetIfShrunk(size);
    } catch (error) {
      if (this.#resetIfMissing(error)) return;
      // Without a size nothing tells whether there is more, so the read finds out.
    }
    let file: number;
    try {
      file = openSync(this.#filePath, 'r');
    } catch (error) {
      if (this.#resetIfMissing(error)) return;
      throw error;
    }
    try {
      if (this.#firstByte === null) this.#begin(file);
      let buffer = this.#bufferFor(size);
      for (;;) {
        const bytesRead = readSync(file, buffer, 0, buffer.length, this.#parsedBytes);
        const next = this.#take(buffer, bytesRead);
        if (next === null) return;
        buffer = next;
      }
    } finally {
      closeSync(file);
    }
  }

  /** `catchUp` in steps that leave the event loop free. A `catchUp` in between simply goes ahead of it. */
  warm(): Promise<void> {
    this.#warming ??= this.#catchUpInSteps().finally(() => {
      this.#warming = null;
    });
    return this.#warming;
  }

  async #catchUpInSteps(): Promise<void> {
    let file: Awaited<ReturnType<typeof open>>;
    try {
      file = await open(this.#filePath, 'r');
    } catch (error) {
      if (this.#resetIfMissing(error)) return;
      throw error;
    }
    try {
      const { size } = await file.stat();
      if (size === this.#seenBytes) return;
      this.#resetIfShrunk(size);
      if (this.#firstByte === null) this.#begin(file.fd);
      let buffer: Buffer<ArrayBuffer> | null = this.#bufferFor(size);
      while (buffer !== null) {
        const from = this.#parsedBytes;
        const { bytesRead } = await file.read(buffer, 0, buffer.length, from);
        if (this.#parsedBytes === from) buffer = this.#take(buffer, bytesRead);
      }
    } finally {
      await file.close();
    }
  }

  /** Finds the first whole line of the file's end. */
  #begin(file: number): void {
    const from = fstatSync(file).size - PIECE_BYTES;
    let start = 0;
    if (from > 0) {
      const piece = Buffer.allocUnsafe(PIECE_BYTES);
      readSync(file, piece, 0, piece.length, from);
      const feed = piece.indexOf(LINE_FEED);
      // Without a line feed in that part, its one long line is read together with all that stands before it.
      if (feed >= 0) start = from + feed + 1;
    }
    this.#firstByte = start;
    this.#parsedBytes = start;
  }

  #resetIfShrunk(size: number): void {
    if (size < this.#parsedBytes) this.#reset();
  }

  /** One byte more than is left, so that a short read shows the end at once. */
  #bufferFor(size: number): Buffer<ArrayBuffer> {
    return Buffer.allocUnsafe(Math.min(CHUNK_BYTES, size - this.#parsedBytes + 1));
  }

  #resetIfMissing(error: unknown): boolean {
    if (!isMissing(error)) return false;
    if (this.#parsedBytes > 0) this.#reset();
    return true;
  }

  #reset(): void {
    this.#firstByte = null;
    this.#parsedBytes = 0;
    this.#seenBytes = -1;
    this.#reader.onReset();
  }

  /** Hands on the complete lines of a chunk. Gives the buffer for the next one, or null at the file's end. */
  #take(buffer: Buffer<ArrayBuffer>, bytesRead: number): Buffer<ArrayBuffer> | null {
    const chunk = buffer.subarray(0, bytesRead);
    const complete = chunk.lastIndexOf(LINE_FEED) + 1;
    for (const line of chunk.toString('utf8', 0, complete).split('\n')) this.#handOn(line);
    this.#parsedBytes += complete;
    if (bytesRead === buffer.length) {
      return complete > 0 ? buffer : Buffer.allocUnsafe(buffer.length * 2);
    }
    // A whole record may lack only its line feed. Half of one can't pass for it: an object ends with its brace.
    const rest = chunk.subarray(complete);
    this.#seenBytes = this.#parsedBytes + rest.length;
    if (this.#handOn(rest.toString())) this.#parsedBytes = this.#seenBytes;
    return null;
  }

  #handOn(line: string): boolean {
    const record = recordOf(line);
    if (record === null) return false;
    this.#reader.onRecord(record);
    return true;
  }
}

function recordOf(line: string): object | null {
  if (line === '') return null;
  try {
    const record: unknown = JSON.parse(line);
    return typeof record === 'object' ? record : null;
  } catch {
    return null;
  }
}

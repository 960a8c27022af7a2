import { type FileHandle, mkdir, open } from 'node:fs/promises';
import { dirname } from 'node:path';

/** Hours of work; beyond it a disk that takes nothing must not fill the memory instead. */
const MAX_WAITING_BYTES = 4 * 1024 * 1024;
const LINE_FEED = 0x0a;

interface Waiting {
  bytes: Buffer;
  onLanded?: () => void;
}

/**
 * Appends whole lines to a file that only grows, in the order of the calls. What can't be written (a full disk, a
 * file that a virus scanner holds) waits for the next append and goes on at the very byte where it stopped, so
 * that no line is lost, torn or written twice while the process lives.
 */
export class LineWriter {
  readonly #filePath: string;
  readonly #onError: (error: unknown) => void;
  #waiting: Waiting[] = [];
  #waitingBytes = 0;
  /** A process that was killed can leave half a line behind, which would swallow the next one. */
  #mayEndInsideLine = true;
  #writing: Promise<void> | null = null;

  constructor(filePath: string, onError: (error: unknown) => void) {
    this.#filePath = filePath;
    this.#onError = onError;
  }

  /**
   * Takes one or more lines, each ended by a line feed. Resolves once they were written or had to wait; `onLanded`
   * tells when they are in the file.
   */
  append(lines: string, onLanded?: () => void): Promise<void> {
    const bytes = Buffer.from(lines);
    if (this.#waitingBytes + bytes.length > MAX_WAITING_BYTES && this.#waitingBytes > 0) {
      this.#onError(new Error('too much is waiting to be written'));
    } else {
      this.#waiting.push({ bytes, onLanded });
      this.#waitingBytes += bytes.length;
    }
    this.#writing ??= this.#writeAll();
    return this.#writing;
  }

  /** Tries again what had to wait, when no append may come for a while. Resolves as `append` does. */
  async retry(): Promise<void> {
    if (this.#waiting.length > 0) this.#writing ??= this.#writeAll();
    await this.#writing;
  }

  async #writeAll(): Promise<void> {
    try {
      // Lines may arrive until the very end, also while the file is being closed.
      while (this.#waiting.length > 0) await this.#writeWaiting();
    } catch (error) {
      this.#onError(error);
    }
    this.#writing = null;
  }

  async #writeWaiting(): Promise<void> {
    const file = await this.#open();
    try {
      if (this.#mayEndInsideLine && (await endsInsideLine(file))) {
        this.#waiting.unshift({ bytes: Buffer.of(LINE_FEED) });
        this.#waitingBytes += 1;
      }
      this.#mayEndInsideLine = false;
      while (this.#waiting.length > 0) await this.#writeNext(file);
    } finally {
      await file.close();
    }
  }

  async #open(): Promise<FileHandle> {
    try {
      return await open(this.#filePath, 'a+', 0o600);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
      await mkdir(dirname(this.#filePath), { recursive: true });
      return open(this.#filePath, 'a+', 0o600);
    }
  }

  async #writeNext(file: FileHandle): Promise<void> {
    const next = this.#waiting[0];
    const { bytesWritten } = await file.write(next.bytes);
    this.#waitingBytes -= bytesWritten;
    next.bytes = next.bytes.subarray(bytesWritten);
    if (next.bytes.length > 0) return;
    this.#waiting.shift();
    next.onLanded?.();
  }
}

async function endsInsideLine(file: FileHandle): Promise<boolean> {
  const { size } = await file.stat();
  if (size === 0) return false;
  const last = Buffer.alloc(1);
  await file.read(last, 0, 1, size - 1);
  return last[0] !== LINE_FEED;
}

import { appendFileSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { appendFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { messageOf, ONE_DAY_MS } from '@workmosaic/shared';
import { endsInsideLine, lastEventTs } from './jsonlTail.ts';

export interface RotatingJsonlAppenderOptions {
  filePath: string;
  maxBytes: number;
  /** Checked once, when the log is opened; null keeps records of any age. */
  maxAgeMs?: number | null;
  mode?: number;
  /** Names the log in console warnings. */
  label?: string;
  now?: () => number;
}

/**
 * The one writer of a JSONL log: bounds the live file by size and age and keeps one older generation beside it.
 * Nothing here ever fails into its caller.
 */
export class RotatingJsonlAppender {
  readonly filePath: string;
  readonly rotatedPath: string;
  readonly #maxBytes: number;
  readonly #mode: number;
  readonly #label: string;
  /** What the live file is believed to hold; never read back, so that an append costs one write. */
  #bytes = 0;
  /** A process that was killed, or a full disk, can leave half a line behind. */
  #mayEndInsideLine = true;
  #waiting: string[] = [];
  #queue: Promise<void> = Promise.resolve();

  constructor(options: RotatingJsonlAppenderOptions) {
    this.filePath = options.filePath;
    this.rotatedPath = `${options.filePath}.1`;
    this.#maxBytes = options.maxBytes;
    this.#mode = options.mode ?? 0o600;
    this.#label = options.label ?? 'jsonl';
    try {
      mkdirSync(dirname(this.filePath), { recursive: true });
    } catch (error) {
      this.#warn('mkdir failed:', error);
    }
    const maxAgeMs = options.maxAgeMs === undefined ? 14 * ONE_DAY_MS : options.maxAgeMs;
    this.#openGeneration(maxAgeMs, options.now ?? Date.now);
  }

  /** Queues one serialised line, line feed included. Resolves once it is written or lost. */
  append(line: string): Promise<void> {
    this.#waiting.push(line);
    this.#queue = this.#queue.then(async () => {
      while (this.#waiting.length > 0) await this.#writeWaiting();
    });
    return this.#queue;
  }

  /** Opening the file costs more than writing to it, so the lines that came meanwhile go together. */
  async #writeWaiting(): Promise<void> {
    const lines = this.#waiting;
    this.#waiting = [];
    try {
      let ready = this.#makeRoom(lines[0]);
      let bytes = this.#bytes + Buffer.byteLength(ready);
      let taken = 1;
      for (; taken < lines.length; taken++) {
        bytes += Buffer.byteLength(lines[taken]);
        if (bytes > this.#maxBytes) break;
        ready += lines[taken];
      }
      this.#waiting = [...lines.slice(taken), ...this.#waiting];
      await appendFile(this.filePath, ready, { mode: this.#mode });
      this.#count(ready);
    } catch (error) {
      this.#mayEndInsideLine = true;
      this.#warn('write failed:', error);
    }
  }

  /** Writes at once, past the queue: only for a process that is about to die. */
  appendSync(line: string): void {
    try {
      const ready = this.#makeRoom(line);
      appendFileSync(this.filePath, ready, { mode: this.#mode });
      this.#count(ready);
    } catch (error) {
      this.#mayEndInsideLine = true;
      this.#warn('sync write failed:', error);
    }
  }

  idle(): Promise<void> {
    return this.#queue;
  }

  #openGeneration(maxAgeMs: number | null, now: () => number): void {
    const live = statOf(this.filePath);
    if (live === null) return;
    this.#bytes = live.size;
    if (live.size === 0 || maxAgeMs === null) return;
    const newestMs = lastEventTs(this.filePath) ?? live.mtimeMs;
    if (now() - newestMs > maxAgeMs) {
      this.#rotate();
      this.#bytes = statOf(this.filePath)?.size ?? 0;
    }
  }

  #makeRoom(line: string): string {
    const ready = this.#mayEndInsideLine && endsInsideLine(this.filePath) ? `\n${line}` : line;
    this.#mayEndInsideLine = false;
    if (this.#bytes === 0 || this.#bytes + Buffer.byteLength(ready) <= this.#maxBytes) return ready;
    return this.#rotate() ? line : ready;
  }

  #count(written: string): void {
    this.#bytes += Buffer.byteLength(written);
  }

  /**
   * Moves the live file aside before the older generation is deleted: a live file that somebody holds open
   * then costs nothing, and the next append tries again.
   */
  #rotate(): boolean {
    const stagedPath = `${this.rotatedPath}.new`;
    try {
      rmSync(stagedPath, { force: true });
      renameSync(this.filePath, stagedPath);
    } catch (error) {
      if (statOf(this.filePath) === null) {
        this.#bytes = 0;
        return true;
      }
      this.#warn('rotate failed:', error);
      return false;
    }
    this.#bytes = 0;
    try {
      // Windows refuses to rename onto a file that exists.
      rmSync(this.rotatedPath, { force: true });
      renameSync(stagedPath, this.rotatedPath);
    } catch (error) {
      this.#warn('rotate promote failed:', error);
    }
    return true;
  }

  #warn(what: string, error: unknown): void {
    console.warn(`[${this.#label}] ${what}`, messageOf(error));
  }
}

function statOf(path: string): { size: number; mtimeMs: number } | null {
  try {
    return statSync(path);
  } catch {
    return null;
  }
}

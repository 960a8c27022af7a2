import { appendFile } from 'node:fs/promises';
import { messageOf, ONE_DAY_MS } from '@workmosaic/shared';
import { replaceFile } from '../../utils/atomicFile.ts';
import { isMissing } from '../../utils/heldFiles.ts';
import { endsInsideLine, tailEventBatches } from '../../utils/jsonlTail.ts';

export const SENT_FILE = 'task-sent-lines.jsonl';
export const SENT_KEEP_MS = 2 * ONE_DAY_MS;

interface SentRecord {
  ts: number;
  key: string;
}

/** The keys of the lines that a labeling call has carried, kept across launches so that none goes out twice. */
export class SentLines {
  readonly #filePath: string;
  /** Each key with its line's time, about in the order of the times. */
  readonly #keys = new Map<string, number>();
  #queue: Promise<unknown> = Promise.resolve();

  constructor(filePath: string) {
    this.#filePath = filePath;
  }

  has(key: string): boolean {
    return this.#keys.has(key);
  }

  add(lines: readonly SentRecord[]): void {
    for (const { key, ts } of lines) this.#keys.set(key, ts);
    const append = () => {
      const mend = endsInsideLine(this.#filePath) ? '\n' : '';
      return appendFile(this.#filePath, mend + serialize(lines), { mode: 0o600 });
    };
    // The queue has told of a failure, and this process remembers the keys all the same.
    this.#enqueue(append).catch(() => {});
  }

  /** Drops the keys of old lines, since the program may run for weeks. */
  forgetBefore(start: number): void {
    for (const [key, ts] of this.#keys) {
      if (ts >= start) return;
      this.#keys.delete(key);
    }
  }

  /** Reads the file and drops its old records. The keys are known even when it can't be rewritten. */
  load(now: number): Promise<{ kept: number; dropped: number }> {
    return this.#enqueue(async () => {
      const kept: SentRecord[] = [];
      let dropped = 0;
      try {
        const batches = tailEventBatches(this.#filePath, { capBytes: Number.POSITIVE_INFINITY });
        for await (const { events, skipped } of batches) {
          const recent = events.filter((record) => isSentSince(record, now - SENT_KEEP_MS));
          for (const { key, ts } of recent) this.#keys.set(key, ts);
          kept.push(...recent);
          dropped += skipped + events.length - recent.length;
        }
      } catch (error) {
        if (!isMissing(error)) throw error;
      }
      if (dropped > 0) await replaceFile(this.#filePath, serialize(kept));
      return { kept: kept.length, dropped };
    });
  }

  async flush(): Promise<void> {
    await this.#queue;
  }

  #enqueue<Result>(step: () => Promise<Result>): Promise<Result> {
    const result = this.#queue.then(step);
    this.#queue = result.catch((error) => console.warn('[LiveDeltaEvidence] sent file:', messageOf(error)));
    return result;
  }
}

function isSentSince<Parsed>(record: Parsed, since: number): record is Parsed & SentRecord {
  const { ts, key } = (record ?? {}) as Partial<SentRecord>;
  return typeof key === 'string' && typeof ts === 'number' && ts >= since;
}

function serialize(records: readonly SentRecord[]): string {
  return records.map(({ ts, key }) => `${JSON.stringify({ ts, key })}\n`).join('');
}

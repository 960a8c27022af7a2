import { mkdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { messageOf, parseJson } from '@workmosaic/shared';
import { KeptFile } from '../utils/storedFile.ts';
import type { Span, SpanStore } from './spanStore.ts';

type Ledger = Pick<SpanStore, 'readAll' | 'append' | 'unwritten'>;

/**
 * The visit that is still going on. The ledger takes it only once it has ended, which can be after hours: a process
 * that is killed meanwhile leaves it here, for the next one to take up. What the ledger has not written yet stands
 * beside it.
 */
export class OpenVisit {
  readonly #file: KeptFile;
  readonly #ledger: Ledger;
  #open: Span | null = null;
  /** What the last process left behind, until the ledger has it. */
  #left: Span[] = [];
  /** The file was written in this turn of the event loop. What changes after that waits for the turn's end. */
  #wasWritten = false;
  #isStale = false;

  constructor(userDataDir: string, ledger: Ledger) {
    this.#file = new KeptFile(join(userDataDir, 'logs', 'task-span-open.json'), (text) => {
      this.#left = parseSpans(text);
    });
    this.#ledger = ledger;
  }

  /**
   * Stores the open visit in place of the one stored before. Survives the process; a power failure may cost the last
   * half minute.
   */
  keep(span: Span): void {
    this.#open = { ...span };
    this.#writeOnce();
  }

  /** Somebody else has signed in: the visit counts for whoever made it, as it was last kept. */
  async leaveToLedger({ span_id }: Pick<Span, 'span_id'>): Promise<void> {
    if (this.#open?.span_id === span_id) await this.#ledger.append(this.#open);
  }

  /** Drops the visit: it was too short to be kept. */
  forget({ span_id }: Pick<Span, 'span_id'>): void {
    if (this.#open?.span_id !== span_id) return;
    this.#open = null;
    this.#writeOnce();
  }

  /** Brings what the last process left behind into the ledger, unless it got there by itself. */
  async takeUp(): Promise<void> {
    if (!this.#file.tryToRead()) return;
    for (const left of this.#left) {
      // Searched from the end: it is mostly one of the last lines, in a ledger of years.
      const isThere =
        this.#ledger.readAll(left.last_active_at).findLast(({ span_id }) => span_id === left.span_id) !==
        undefined;
      if (!isThere) await this.#ledger.append(left);
    }
    this.#left = [];
    this.#write();
  }

  /** Thousands of visits may come at once, and each write holds all that the ledger hasn't got yet. */
  #writeOnce(): void {
    this.#isStale = true;
    if (this.#wasWritten) return;
    this.#wasWritten = true;
    this.flush();
    setImmediate(() => {
      this.#wasWritten = false;
      this.flush();
    });
  }

  flush(): void {
    if (this.#isStale) this.#write();
  }

  #write(): void {
    this.#isStale = false;
    const { path } = this.#file;
    try {
      const wasRead = this.#file.isRead;
      this.#file.read();
      // The file couldn't be read when the program started.
      if (!wasRead && this.#left.length > 0) void this.takeUp();
      const spans = [...this.#left, ...this.#ledger.unwritten(), ...(this.#open ? [this.#open] : [])];
      if (spans.length === 0) {
        rmSync(path, { force: true });
        return;
      }
      mkdirSync(dirname(path), { recursive: true });
      this.#file.write(() => JSON.stringify(spans), { flush: false });
    } catch (error) {
      console.warn('[OpenVisit] write failed:', messageOf(error));
    }
  }
}

function parseSpans(text: string): Span[] {
  const spans = parseJson(text);
  return Array.isArray(spans) ? spans : [];
}

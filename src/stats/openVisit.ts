import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { messageOf } from '../main/utils/messageOf.ts';
import type { Span, SpanStore } from './spanStore.ts';

/**
 * The visit that is still going on. The ledger takes it only once it has ended, which can be after hours: a process
 * that is killed meanwhile leaves it here, for the next one to take up.
 */
export class OpenVisit {
  private readonly filePath: string;
  private open: Span | null = null;
  /** Ended, and on their way into the ledger. */
  private readonly ended = new Map<string, Span>();

  constructor(userDataDir: string) {
    this.filePath = join(userDataDir, 'logs', 'task-span-open.json');
  }

  /** Takes the place of what was kept before. Survives the process; a power failure may cost the last half minute. */
  keep(span: Span): void {
    this.open = span;
    this.write();
  }

  /** The visit came to nothing. */
  forget({ span_id }: Pick<Span, 'span_id'>): void {
    if (this.open?.span_id !== span_id) return;
    this.open = null;
    this.write();
  }

  /** The visit has ended; until the ledger has it, whatever is kept next stands beside it. */
  handOver(span: Span, written: Promise<void>): void {
    this.ended.set(span.span_id, { ...span });
    if (this.open?.span_id === span.span_id) this.open = null;
    void written.then(() => this.ended.delete(span.span_id));
  }

  /** Brings what the last process left behind into the ledger, unless it got there by itself. */
  async takeUp(ledger: Pick<SpanStore, 'readAll' | 'append'>): Promise<void> {
    const missing = () => {
      const known = new Set(ledger.readAll().map(({ span_id }) => span_id));
      return this.read().filter(({ span_id }) => !known.has(span_id));
    };
    for (const span of missing()) await ledger.append(span);
    // A full disk lets them wait, and this process may be killed as well.
    if (missing().length === 0) this.write();
  }

  private read(): Span[] {
    try {
      return JSON.parse(readFileSync(this.filePath, 'utf8'));
    } catch {
      return [];
    }
  }

  private write(): void {
    const spans = [...this.ended.values(), ...(this.open ? [this.open] : [])];
    const temporary = `${this.filePath}.tmp`;
    try {
      if (spans.length === 0) {
        rmSync(this.filePath, { force: true });
        return;
      }
      mkdirSync(dirname(this.filePath), { recursive: true });
      writeFileSync(temporary, JSON.stringify(spans), { mode: 0o600 });
      renameSync(temporary, this.filePath);
    } catch (error) {
      console.warn('[OpenVisit] write failed:', messageOf(error));
    }
  }
}

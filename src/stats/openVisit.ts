import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { messageOf } from '@workmosaic/shared';
import { replaceFileSync } from '../utils/atomicFile.ts';
import type { Span, SpanStore } from './spanStore.ts';

/**
 * The visit that is still going on. The ledger takes it only once it has ended, which can be after hours: a process
 * that is killed meanwhile leaves it here, for the next one to take up. What the ledger has not written yet stands
 * beside it.
 */
export class OpenVisit {
  private readonly filePath: string;
  private readonly ledger: Pick<SpanStore, 'readAll' | 'append' | 'unwritten'>;
  private keptId: string | null = null;

  constructor(userDataDir: string, ledger: OpenVisit['ledger']) {
    this.filePath = join(userDataDir, 'logs', 'task-span-open.json');
    this.ledger = ledger;
  }

  /**
   * Stores the open visit in place of the one stored before. Survives the process; a power failure may cost the last
   * half minute.
   */
  keep(span: Span): void {
    this.keptId = span.span_id;
    this.write([...this.ledger.unwritten(), span]);
  }

  /** Drops the visit: it was only a glance, or its person has signed out. */
  forget({ span_id }: Pick<Span, 'span_id'>): void {
    if (this.keptId !== span_id) return;
    this.keptId = null;
    this.write(this.ledger.unwritten());
  }

  /** Brings what the last process left behind into the ledger, unless it got there by itself. */
  async takeUp(): Promise<void> {
    for (const left of this.read()) {
      // Searched from the end: it is mostly one of the last lines, in a ledger of years.
      const isThere = this.ledger.readAll().findLast(({ span_id }) => span_id === left.span_id) !== undefined;
      if (!isThere) await this.ledger.append(left);
    }
    this.write(this.ledger.unwritten());
  }

  private read(): Span[] {
    try {
      return JSON.parse(readFileSync(this.filePath, 'utf8'));
    } catch {
      return [];
    }
  }

  private write(spans: readonly Span[]): void {
    try {
      if (spans.length === 0) {
        rmSync(this.filePath, { force: true });
        return;
      }
      mkdirSync(dirname(this.filePath), { recursive: true });
      replaceFileSync(this.filePath, JSON.stringify(spans), { flush: false });
    } catch (error) {
      console.warn('[OpenVisit] write failed:', messageOf(error));
    }
  }
}

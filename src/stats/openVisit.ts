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
  private keptId: string | null = null;

  constructor(userDataDir: string) {
    this.filePath = join(userDataDir, 'logs', 'task-span-open.json');
  }

  /** Takes the place of what was kept before. Survives the process; a power failure may cost the last half minute. */
  keep(span: Span): void {
    const temporary = `${this.filePath}.tmp`;
    try {
      mkdirSync(dirname(this.filePath), { recursive: true });
      writeFileSync(temporary, JSON.stringify(span), { mode: 0o600 });
      renameSync(temporary, this.filePath);
      this.keptId = span.span_id;
    } catch (error) {
      console.warn('[OpenVisit] write failed:', messageOf(error));
    }
  }

  /** This visit came to nothing. One that the ledger takes is left here, in case that it never gets there. */
  forget({ span_id }: Pick<Span, 'span_id'>): void {
    if (this.keptId === span_id) this.clear();
  }

  private clear(): void {
    this.keptId = null;
    try {
      rmSync(this.filePath, { force: true });
    } catch (error) {
      console.warn('[OpenVisit] delete failed:', messageOf(error));
    }
  }

  /** Brings what the last process left behind into the ledger, unless it got there by itself. */
  async takeUp(ledger: Pick<SpanStore, 'readAll' | 'append'>): Promise<void> {
    let left: Span;
    try {
      left = JSON.parse(readFileSync(this.filePath, 'utf8'));
    } catch {
      return;
    }
    const isThere = () => ledger.readAll().some(({ span_id }) => span_id === left.span_id);
    if (!isThere()) await ledger.append(left);
    // A full disk lets it wait, and this process may be killed as well.
    if (isThere()) this.clear();
  }
}

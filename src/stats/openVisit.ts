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
  private isKept = false;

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
      this.isKept = true;
    } catch (error) {
      console.warn('[OpenVisit] write failed:', messageOf(error));
    }
  }

  /** The visit came to nothing. One that reached the ledger needs no forgetting. */
  forget(): void {
    if (this.isKept) rmSync(this.filePath, { force: true });
    this.isKept = false;
  }

  /** Brings what the last process left behind into the ledger, unless it got there by itself. */
  async takeUp(ledger: Pick<SpanStore, 'readAll' | 'append'>): Promise<void> {
    let left: Span;
    try {
      left = JSON.parse(readFileSync(this.filePath, 'utf8'));
    } catch {
      return;
    }
    if (!ledger.readAll().some(({ span_id }) => span_id === left.span_id)) await ledger.append(left);
    this.isKept = true;
    this.forget();
  }
}

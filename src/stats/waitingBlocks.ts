import { appendFileSync, rmSync, statSync } from 'node:fs';
import { parseJson } from '@workmosaic/shared';
import type { BlockRow } from '../bridge/storeRows.ts';
import { readStoredFileSync } from '../utils/storedFile.ts';

/** A block on its way into the store; `id` is made by the client that fired it and kept across its retries. */
export type NewBlockRow = Pick<BlockRow, 'id' | 'occurred_at' | 'local_date' | 'source'> & Partial<BlockRow>;

/** One use of the day's allowance. */
export interface Unblock {
  localDate: string;
  dailyQuota: number;
}

/** The writes that wait for a person's file of blocks to open. */
export type WaitingWrite = { id: string; block?: NewBlockRow; unblock?: Unblock };

/** Thousands of blocks: far more than come while a file is checked, or another program holds it. */
const MOST_BYTES = 4 * 1024 * 1024;

const fileBeside = (storeFile: string) => `${storeFile}.waiting.jsonl`;

/** In a file, because the program may end before the store opens. */
export function keepWaiting(storeFile: string, write: WaitingWrite): void {
  const filePath = fileBeside(storeFile);
  const { size = 0 } = statSync(filePath, { throwIfNoEntry: false }) ?? {};
  if (size > MOST_BYTES) throw new Error('too much is waiting');
  // A line that a full disk cut short must not swallow this one.
  appendFileSync(filePath, `\n${JSON.stringify(write)}\n`, { mode: 0o600 });
}

/** The waiting writes in the order in which they came. Fails while their file is there and can't be read. */
export function readWaiting(storeFile: string): WaitingWrite[] {
  const lines = readStoredFileSync(fileBeside(storeFile))?.toString().split('\n') ?? [];
  return lines.map((line) => parseJson(line) as WaitingWrite | null).filter((write) => write !== null);
}

export function forgetWaiting(storeFile: string): void {
  rmSync(fileBeside(storeFile), { force: true });
}

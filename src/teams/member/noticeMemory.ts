import { readFileSync } from 'node:fs';
import { isRecord } from '@workmosaic/shared';
import { parseJson } from '../../storage/index.ts';
import { replaceFileSync } from '../../utils/atomicFile.ts';

export interface NoticeNeeds {
  /** Keeps, by user id, what each person on this computer has been told. */
  file: string;
  /** Answers whether the notice could be shown. If it couldn't, the next tick tries again. */
  notify(text: string): boolean;
}

export function readNoticeMemory(file: string): Record<string, unknown> {
  try {
    const memory = parseJson(readFileSync(file, 'utf8'));
    return isRecord(memory) ? memory : {};
  } catch {
    return {};
  }
}

export function recordNotice(file: string, userId: string, seen: string | string[]): void {
  const memory = readNoticeMemory(file);
  if (JSON.stringify(memory[userId]) === JSON.stringify(seen)) return;
  try {
    replaceFileSync(file, JSON.stringify({ ...memory, [userId]: seen }), { flush: false });
  } catch {
    // The next tick writes it again.
  }
}

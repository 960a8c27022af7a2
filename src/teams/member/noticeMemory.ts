import { isRecord, parseJson } from '@workmosaic/shared';
import { replaceFileSync } from '../../utils/atomicFile.ts';
import { readStoredFileSync } from '../../utils/storedFile.ts';

export interface NoticeNeeds {
  /** Keeps, by user id, what each person on this computer has been told. */
  file: string;
  /** Answers whether the notice could be shown. If it couldn't, the next tick tries again. */
  notify(text: string): boolean;
}

/** Null while it can't be read: what people have been told already isn't known then. */
export function readNoticeMemory(file: string): Record<string, unknown> | null {
  try {
    const memory = parseJson(readStoredFileSync(file, { isPatient: false })?.toString());
    return isRecord(memory) ? memory : {};
  } catch {
    return null;
  }
}

export function recordNotice(file: string, userId: string, seen: string | string[]): void {
  const memory = readNoticeMemory(file);
  if (!memory || JSON.stringify(memory[userId]) === JSON.stringify(seen)) return;
  try {
    replaceFileSync(file, JSON.stringify({ ...memory, [userId]: seen }), { flush: false });
  } catch {
    // The next tick writes it again.
  }
}

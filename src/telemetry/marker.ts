import { writeFile } from 'node:fs/promises';
import { isRecord, parseJson } from '@workmosaic/shared';
import { readStoredFile } from '../utils/storedFile.ts';

/** Reads what has been sent already. A missing or damaged file counts as nothing sent; one that can't be read fails. */
export async function readMarker(path: string): Promise<Record<string, unknown>> {
  const marker = parseJson((await readStoredFile(path))?.toString());
  return isRecord(marker) ? marker : {};
}

/** A failed write is ignored: at worst, one event is sent twice. */
export function writeMarker(path: string, marker: object): Promise<void> {
  return writeFile(path, JSON.stringify(marker), { mode: 0o600 }).catch(() => undefined);
}

/** Skips a check while the last one still waits for the network, or the same event would be sent twice. */
export function oneAtATime(tag: string, check: () => Promise<void>): () => void {
  let isRunning = false;
  return () => {
    if (isRunning) return;
    isRunning = true;
    check()
      .catch((error) => console.warn(`[${tag}] The check failed:`, error))
      .finally(() => {
        isRunning = false;
      });
  };
}

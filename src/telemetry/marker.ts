import { readFile, writeFile } from 'node:fs/promises';
import { isRecord } from '@workmosaic/shared';
import { parseJson } from '../storage/index.ts';

/** What was sent before. A file that is missing or damaged says that nothing was. */
export async function readMarker(path: string): Promise<Record<string, unknown>> {
  const marker = parseJson(await readFile(path, 'utf8').catch(() => ''));
  return isRecord(marker) ? marker : {};
}

/** A write that fails costs at worst one event twice. */
export function writeMarker(path: string, marker: object): Promise<void> {
  return writeFile(path, JSON.stringify(marker), { mode: 0o600 }).catch(() => undefined);
}

/** A check that starts while the last still waits for the network would send the same event again. */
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

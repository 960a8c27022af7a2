import { rm } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';

const TRIES = 50;

/** Removes a data folder that a browser may still be writing to, because it ends a moment after the program. */
export async function removeFolder(path: string): Promise<void> {
  for (let tried = 1; ; tried++) {
    try {
      await rm(path, { recursive: true, force: true });
      return;
    } catch (error) {
      if (tried === TRIES) throw error;
      await delay(100);
    }
  }
}

import { existsSync } from 'node:fs';
import { parse, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

/** Windows refuses to read or replace a file that something else has open, such as a virus scanner. */
const isHeld = (error: unknown) =>
  ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '');

/**
 * There is no such file; every other failure may mean one that can't be used now. So may a whole drive that is missing:
 * the one of a file server is connected some time after the person has signed in to Windows.
 */
export function isMissing(error: unknown): boolean {
  const { code = '', path = '' } = error as NodeJS.ErrnoException;
  return ['ENOENT', 'ENOTDIR'].includes(code) && existsSync(parse(resolve(path)).root);
}

/** Something else mostly lets go of a file within a moment. */
const RETRY_AFTER_MS = [10, 20, 50, 100, 200, 400];
/** Fewer tries, because the whole process waits meanwhile. */
const RETRY_SYNC_AFTER_MS = [10, 20];

/** Tries for a moment longer while something else holds the file. */
export async function onceReleased<Value>(use: () => Promise<Value>): Promise<Value> {
  for (const delayMs of RETRY_AFTER_MS) {
    try {
      return await use();
    } catch (error) {
      if (!isHeld(error)) throw error;
      await delay(delayMs);
    }
  }
  return use();
}

/** `onceReleased` for the few callers that may not wait. */
export function onceReleasedSync<Value>(use: () => Value): Value {
  for (const delayMs of RETRY_SYNC_AFTER_MS) {
    try {
      return use();
    } catch (error) {
      if (!isHeld(error)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, delayMs);
    }
  }
  return use();
}

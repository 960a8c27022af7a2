import { join } from 'node:path';
import { messageOf } from '@workmosaic/shared';
import { RotatingJsonlAppender } from '../utils/jsonlAppender.ts';

/** One generation holds weeks: the engine writes about 450 KB a day. */
export const MAX_BYTES = 16 * 1024 * 1024;

const LABEL = 'taskInference logger';

export interface InfJsonlLoggerOptions {
  userDataDir?: string;
  fileName?: string;
  maxBytes?: number;
  now?: () => number;
}

/** What the engine did and why, step by step, for a person reading a diagnostics bundle. Never fails its caller. */
export class InfJsonlLogger {
  readonly filePath: string;
  readonly #appender: RotatingJsonlAppender;
  readonly #now: () => number;

  constructor({
    userDataDir = process.cwd(),
    fileName = 'task-inference.jsonl',
    maxBytes = MAX_BYTES,
    now = Date.now,
  }: InfJsonlLoggerOptions = {}) {
    this.filePath = join(userDataDir, 'logs', fileName);
    this.#now = now;
    this.#appender = new RotatingJsonlAppender({ filePath: this.filePath, maxBytes, label: LABEL, now });
  }

  log(event: { evt: string; [field: string]: unknown }): void {
    try {
      void this.#appender.append(`${JSON.stringify({ ts: this.#now(), ...event })}\n`);
    } catch (error) {
      console.warn(`[${LABEL}] serialize failed:`, messageOf(error));
    }
  }

  /** Resolves once everything logged so far is on disk. */
  idle(): Promise<void> {
    return this.#appender.idle();
  }
}

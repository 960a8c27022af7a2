import { join } from 'node:path';
import { messageOf, ONE_MINUTE_MS } from '@workmosaic/shared';
import { RotatingJsonlAppender } from '../utils/jsonlAppender.ts';
import type { JsonlRecord } from '../utils/jsonlTail.ts';

/** One generation holds weeks: the engine writes about 450 KB a day. */
export const MAX_BYTES = 16 * 1024 * 1024;

/**
 * For how long lines belong to nobody after another person signed in: longer than any call made for the one before.
 */
const HANDOVER_MS = 3 * ONE_MINUTE_MS;
const LABEL = 'taskInference logger';

export interface InfJsonlLoggerOptions {
  userDataDir?: string;
  fileName?: string;
  maxBytes?: number;
  now?: () => number;
  /** Who is signed in. */
  getUserId?: () => string | null;
}

/** Of the log's records, those that are this person's own: only they may go into a report or an export. */
export function inferenceRecordsOf(userId: string | null, records: readonly JsonlRecord[]): JsonlRecord[] {
  return records
    .filter(({ owner }) => userId !== null && owner === userId)
    .map(({ owner: _, ...record }) => record);
}

/** The engine's steps with their reasons, for readers of a diagnostics bundle. Never fails its caller. */
export class InfJsonlLogger {
  readonly filePath: string;
  readonly #appender: RotatingJsonlAppender;
  readonly #now: () => number;
  readonly #getUserId: () => string | null;
  #lastUserId: string | null = null;
  #handedOverAt = Number.NEGATIVE_INFINITY;

  constructor({
    userDataDir = process.cwd(),
    fileName = 'task-inference.jsonl',
    maxBytes = MAX_BYTES,
    now = Date.now,
    getUserId = () => null,
  }: InfJsonlLoggerOptions = {}) {
    this.filePath = join(userDataDir, 'logs', fileName);
    this.#now = now;
    this.#getUserId = getUserId;
    this.#appender = new RotatingJsonlAppender({ filePath: this.filePath, maxBytes, label: LABEL, now });
  }

  log(event: { evt: string; [field: string]: unknown }): void {
    try {
      void this.#appender.append(`${JSON.stringify({ ts: this.#now(), ...event, owner: this.#owner() })}\n`);
    } catch (error) {
      console.warn(`[${LABEL}] serialize failed:`, messageOf(error));
    }
  }

  /**
   * Whose line this is. Nobody's for a while after another person signed in, while work for the one before still
   * ends.
   */
  #owner(): string | undefined {
    const userId = this.#getUserId();
    if (userId === null) return undefined;
    if (this.#lastUserId !== null && this.#lastUserId !== userId) this.#handedOverAt = this.#now();
    this.#lastUserId = userId;
    return Math.abs(this.#now() - this.#handedOverAt) < HANDOVER_MS ? undefined : userId;
  }

  /** Resolves once everything logged so far is on disk. */
  idle(): Promise<void> {
    return this.#appender.idle();
  }
}

import { release } from 'node:os';
import { join } from 'node:path';
import { isRecord, messageOf, ONE_DAY_MS, ONE_HOUR_MS } from '@workmosaic/shared';
import { RotatingJsonlAppender } from './jsonlAppender.ts';

export { logToFile } from './logToFile.ts';

export const MAX_BYTES = 2 * 1024 * 1024;
export const MAX_AGE_MS = 14 * ONE_DAY_MS;
export const LINE_CAP_BYTES = 4096;
export const VALUE_CAP_CHARS = 300;
export const THROTTLE_WINDOW_MS = ONE_HOUR_MS;
export const THROTTLE_MAX_KEYS = 500;
/** The properties that tell two failures of one event apart, first match first. */
export const DISCRIMINATORS = ['reason', 'stage', 'leg', 'phase', 'kind'] as const;

const WALK_DEPTH = 4;
const WALK_LIST_ITEMS = 50;

export type ErrorProps = Record<string, unknown>;

export interface AppErrorsLoggerOptions {
  userDataDir?: string;
  fileName?: string;
  appVersion?: string;
  platform?: string;
  osVersion?: string;
  now?: () => number;
  maxBytes?: number;
}

interface ThrottleEntry {
  evt: string;
  discriminator: string | null;
  value: string;
  windowStartMs: number;
  heldBack: number;
}

/**
 * The device-local record of failures of the program's own machinery. A storm of one failure writes one line an
 * hour; the next line says how many were held back. Nothing here ever fails into its caller.
 */
export class AppErrorsLogger {
  readonly filePath: string;
  readonly #appender: RotatingJsonlAppender;
  readonly #now: () => number;
  readonly #facts: { app_version: string; platform: string; os_version: string };
  /** Least recently touched first. */
  readonly #throttle = new Map<string, ThrottleEntry>();

  constructor(options: AppErrorsLoggerOptions = {}) {
    this.#now = options.now ?? Date.now;
    this.#facts = {
      app_version: options.appVersion ?? '',
      platform: options.platform ?? '',
      os_version: options.osVersion ?? kernelRelease(),
    };
    this.filePath = join(
      options.userDataDir ?? process.cwd(),
      'logs',
      options.fileName ?? 'app-errors.jsonl',
    );
    this.#appender = new RotatingJsonlAppender({
      filePath: this.filePath,
      maxBytes: options.maxBytes ?? MAX_BYTES,
      maxAgeMs: MAX_AGE_MS,
      label: 'appErrors',
      now: this.#now,
    });
  }

  log(evt: string, props?: ErrorProps | null): void {
    try {
      const line = this.#admit(evt, props);
      if (line !== null) void this.#appender.append(line);
    } catch (error) {
      warn('log', error);
    }
  }

  /** Written before the call returns, for a process that is about to die. */
  logSync(evt: string, props?: ErrorProps | null): void {
    try {
      const line = this.#admit(evt, props);
      if (line !== null) this.#appender.appendSync(line);
    } catch (error) {
      warn('logSync', error);
    }
  }

  /** Writes every count held back so far; resolves once those lines are on disk. */
  async flushSuppressed(): Promise<void> {
    try {
      for (const entry of this.#throttle.values()) {
        if (entry.heldBack === 0) continue;
        this.#appendCount(entry);
        entry.heldBack = 0;
      }
    } catch (error) {
      warn('flushSuppressed', error);
    }
    await this.idle();
  }

  idle(): Promise<void> {
    return this.#appender.idle();
  }

  #admit(evt: unknown, given: unknown): string | null {
    if (typeof evt !== 'string' || evt === '') return null;
    const props = isRecord(given) ? given : {};
    const heldBefore = this.#passGate(evt, props);
    return heldBefore === null ? null : this.#buildLine(evt, props, heldBefore);
  }

  /** How many repeats were held back before this event, or null when it is itself held back. */
  #passGate(evt: string, props: ErrorProps): number | null {
    const nowMs = this.#now();
    const isOpen = (entry: ThrottleEntry) => nowMs - entry.windowStartMs < THROTTLE_WINDOW_MS;
    for (const [key, entry] of this.#throttle) {
      if (!isOpen(entry) && entry.heldBack === 0) this.#throttle.delete(key);
    }
    const discriminator = DISCRIMINATORS.find((name) => (props[name] ?? null) !== null) ?? null;
    const value = discriminator === null ? '' : String(props[discriminator]);
    const key = `${evt}:${value}`;
    const known = this.#throttle.get(key);
    this.#throttle.delete(key);
    if (known !== undefined && isOpen(known)) {
      known.heldBack += 1;
      this.#throttle.set(key, known);
      return null;
    }
    this.#throttle.set(key, { evt, discriminator, value, windowStartMs: nowMs, heldBack: 0 });
    this.#evictLeastRecent();
    return known?.heldBack ?? 0;
  }

  #evictLeastRecent(): void {
    for (const [key, entry] of this.#throttle) {
      if (this.#throttle.size <= THROTTLE_MAX_KEYS) return;
      this.#throttle.delete(key);
      if (entry.heldBack > 0) this.#appendCount(entry);
    }
  }

  #appendCount({ evt, discriminator, value, heldBack }: ThrottleEntry): void {
    const props = discriminator === null ? {} : { [discriminator]: value };
    void this.#appender.append(this.#buildLine(evt, props, heldBack));
  }

  #buildLine(evt: string, props: ErrorProps, heldBack: number): string {
    const base = { ts: this.#now(), evt, ...this.#facts };
    const count = heldBack > 0 ? { suppressed_prior: heldBack } : {};
    try {
      const line = `${JSON.stringify({ ...base, ...(capValues(props) as ErrorProps), ...count })}\n`;
      if (Buffer.byteLength(line) <= LINE_CAP_BYTES) return line;
    } catch {
      // A cycle or a big integer: the event still leaves a trace.
    }
    return `${JSON.stringify({ ...base, _truncated: true, ...count })}\n`;
  }
}

let logger: AppErrorsLogger | null = null;

export function initAppErrorsLogger(
  userDataDir: string,
  options: Omit<AppErrorsLoggerOptions, 'userDataDir'> = {},
): AppErrorsLogger {
  logger = new AppErrorsLogger({ ...options, userDataDir });
  return logger;
}

export function getAppErrorsLogger(): AppErrorsLogger | null {
  return logger;
}

export function logAppError(evt: string, props?: ErrorProps | null): void {
  logger?.log(evt, props);
}

export function logAppErrorSync(evt: string, props?: ErrorProps | null): void {
  logger?.logSync(evt, props);
}

/** Bounds what one event can cost: long texts are cut, long lists shortened, deep objects no longer copied. */
function capValues(value: unknown, depth = 0): unknown {
  if (typeof value === 'string') return value.slice(0, VALUE_CAP_CHARS);
  if (typeof value !== 'object' || value === null || depth >= WALK_DEPTH) return value;
  if (Array.isArray(value)) return value.slice(0, WALK_LIST_ITEMS).map((item) => capValues(item, depth + 1));
  return Object.fromEntries(Object.entries(value).map(([name, item]) => [name, capValues(item, depth + 1)]));
}

function kernelRelease(): string {
  try {
    return release();
  } catch {
    return '';
  }
}

function warn(operation: string, error: unknown): void {
  console.warn(`[appErrors] ${operation} failed:`, messageOf(error));
}

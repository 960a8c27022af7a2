import { join } from 'node:path';
import { RotatingJsonlAppender } from '../utils/jsonlAppender.ts';

export const MAX_BYTES = 2 * 1024 * 1024;

/** The session's events, without any token. */
export type AuthEvent =
  | { evt: 'refresh_ok'; expires_at: number | null | undefined }
  | { evt: 'refresh_transient'; consecutive: number; status?: number; error: string }
  | { evt: 'refresh_terminal'; status: number; body: unknown }
  | { evt: 'session_dead'; user_id?: string }
  | { evt: 'session_recovered'; source: 'relogin' | 'handshake_adopt' }
  | { evt: 'session_persist_failed' }
  | { evt: 'refresh_rearmed' };

export interface AuthEventsLoggerOptions {
  userDataDir?: string;
  fileName?: string;
  maxBytes?: number;
  now?: () => number;
}

/** The device-local record of the session's life. Logging never waits and never fails into its caller. */
export class AuthEventsLogger {
  readonly #appender: RotatingJsonlAppender;
  readonly #now: () => number;

  constructor(options: AuthEventsLoggerOptions = {}) {
    const { userDataDir = process.cwd(), fileName = 'auth-events.jsonl', maxBytes = MAX_BYTES } = options;
    this.#now = options.now ?? Date.now;
    this.#appender = new RotatingJsonlAppender({
      filePath: join(userDataDir, 'logs', fileName),
      maxBytes,
      label: 'authEvents',
      now: this.#now,
    });
  }

  log(event: AuthEvent): void {
    try {
      void this.#appender.append(`${JSON.stringify({ ts: this.#now(), ...event })}\n`);
    } catch (error) {
      console.warn('[authEvents] dropped an event:', error);
    }
  }

  idle(): Promise<void> {
    return this.#appender.idle();
  }
}

let logger: AuthEventsLogger | null = null;

export function initAuthEventsLogger(userDataDir: string, now?: () => number): AuthEventsLogger {
  logger = new AuthEventsLogger({ userDataDir, now });
  return logger;
}

export function logAuthEvent(event: AuthEvent): void {
  logger?.log(event);
}

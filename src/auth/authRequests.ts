import { extractUserFromJwt, isRecord, orElse } from '@workmosaic/shared';
import type { AccountSession } from '../bridge/channels/auth.ts';
import { appConfig } from '../utils/appConfig.ts';
import { fetchBackend, rootCauseOf } from '../utils/fetchBackend.ts';
import type { Timers } from '../utils/timers.ts';

// biome-ignore lint/suspicious/noExplicitAny: the service's JSON, read field by field
export type AnswerBody = Record<string, any>;

export interface AuthAnswer {
  ok: boolean;
  status: number;
  text: string;
  isJson: boolean;
  /** Empty when the answer was no JSON object. */
  body: AnswerBody;
}

export interface AuthPost {
  /** Below the backend's address. */
  path: string;
  limitMs: number;
  timers: Timers;
  headers?: Record<string, string>;
  body?: object;
}

/** No answer came: no connection, a lost one, or none in time. */
export class BackendUnreachable extends Error {
  /** For whoever runs the network. */
  readonly reason: string;

  constructor(cause: unknown) {
    super(
      "Workmosaic can't reach its server. Check your connection and try again. On a company's network, a proxy or firewall may be in the way.",
      { cause },
    );
    this.reason = rootCauseOf(cause);
  }
}

/** Sends one request to the account's service. Every status is an answer; only a missing one fails. */
export async function postAuth({ path, limitMs, timers, headers, body }: AuthPost): Promise<AuthAnswer> {
  const limit = new AbortController();
  const stopLimit = timers.after(limitMs, () => limit.abort(new Error(`no answer within ${limitMs} ms`)));
  try {
    const response = await fetchBackend(appConfig.supabaseUrl + path, {
      method: 'POST',
      headers,
      body: body && JSON.stringify(body),
      signal: limit.signal,
    });
    const text = await response.text();
    const answer = orElse(() => JSON.parse(text) as unknown, undefined);
    return {
      ok: response.ok,
      status: response.status,
      text,
      isJson: answer !== undefined,
      body: isRecord(answer) ? answer : {},
    };
  } catch (error) {
    throw new BackendUnreachable(error);
  } finally {
    stopLimit();
  }
}

/** The headers of requests that no session signs. */
export const publicHeaders = (): Record<string, string> => ({
  'Content-Type': 'application/json',
  apikey: appConfig.supabaseAnonKey,
});

/**
 * The session that an answer holds. It always says whose it is, if need be by its token: everything that keeps two
 * people apart asks for that.
 */
export function sessionFrom(answer: AnswerBody, user: unknown = answer.user): AccountSession {
  const { access_token, refresh_token = null, expires_at = null } = answer;
  return {
    access_token,
    refresh_token,
    expires_at,
    user: (user as AccountSession['user']) || extractUserFromJwt(access_token),
  };
}

import { isRecord } from '@workmosaic/shared';
import { appConfig } from './appConfig.ts';
import { fetchBackend } from './fetchBackend.ts';
import { sendWithToken, type TokenRenewal } from './sendWithToken.ts';

/** What a call needs of the signed-in account. */
export interface TokenHolder {
  ensureValidToken(): Promise<boolean>;
  getSession(): { access_token?: string | null; user?: { id?: string } | null } | null;
  renewRefusedToken?: TokenRenewal;
}

export interface EdgeCallOptions {
  body?: unknown;
  method?: string;
  /** `json` by default; anything else gives the answer's text. */
  parse?: 'json' | 'text';
  /** None by default. */
  timeoutMs?: number;
  /** Whose data the body is: nothing is sent when somebody else has signed in during the wait for a token. */
  expectedUserId?: string;
}

/** `code` tells a missing or changed session, `status` an answer outside 200 to 299; a lost connection has neither. */
export interface EdgeCallError extends Error {
  code?: string;
  status?: number;
}

/** Nothing was sent, because the account was no longer the expected one. */
export function isAccountSwitch(error: unknown): boolean {
  return (error as EdgeCallError | null)?.code === 'account_switch';
}

/**
 * Whether an answer is empty, or a bare message as of a proxy under maintenance. A function that reports its work and
 * answers this has done nothing.
 */
export function isEmptyAnswer(answer: unknown): boolean {
  return !isRecord(answer) || Object.keys(answer).every((key) => key === 'message');
}

function parseAnswer(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return {};
  }
}

function refusalText(answer: unknown): string {
  const { error } = (answer ?? {}) as { error?: unknown };
  const reason = error || answer;
  return typeof reason === 'string' ? reason : (JSON.stringify(reason) ?? 'Edge function request failed');
}

/** Calls one of the backend's functions under the person's session. Retries are the caller's decision. */
export async function callEdgeFunction<Answer = unknown>(
  authManager: TokenHolder | null | undefined,
  functionName: string,
  { body = {}, method = 'POST', parse = 'json', timeoutMs, expectedUserId }: EdgeCallOptions = {},
): Promise<Answer> {
  if (!authManager) throw new Error('AuthManager not available');
  if (!(await authManager.ensureValidToken())) {
    throw Object.assign(new Error('AUTH_SESSION_INVALID'), { code: 'auth_dead' });
  }
  const session = authManager.getSession();
  if (expectedUserId !== undefined && session?.user?.id !== expectedUserId) {
    throw Object.assign(new Error('ACCOUNT_CHANGED'), { code: 'account_switch' });
  }
  const token = session?.access_token;
  if (!token) throw new Error('No authentication token available');

  const signal = timeoutMs && timeoutMs > 0 ? AbortSignal.timeout(timeoutMs) : undefined;
  const send = (bearer: string) =>
    fetchBackend(`${appConfig.supabaseUrl}/functions/v1/${functionName}`, {
      method,
      headers: { Authorization: `Bearer ${bearer}`, 'Content-Type': 'application/json' },
      body: method === 'GET' || method === 'HEAD' ? undefined : JSON.stringify(body),
      signal,
    });
  const response = await sendWithToken(token, send, authManager.renewRefusedToken?.bind(authManager));
  // Read as text first: a connection lost inside the body is an error, not an empty answer.
  const text = await response.text();
  const answer = parse === 'json' ? parseAnswer(text) : text;
  if (!response.ok) throw Object.assign(new Error(refusalText(answer)), { status: response.status });
  // A proxy, or a network that wants a sign-in first, answers in the backend's place. The call never got there.
  if (parse === 'json' && /^\s*</.test(text)) throw new Error('A web page came in place of an answer');
  return answer as Answer;
}

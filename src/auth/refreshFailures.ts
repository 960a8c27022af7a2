import type { AnswerBody } from './authRequests.ts';

/** How the service says, in words or by a code, that a refresh token is worth nothing any more. */
export const TERMINAL_REFRESH_PATTERNS = [
  'invalid refresh token',
  'refresh token is not valid',
  'already used',
  'refresh_token_already_used',
  'refresh_token_not_found',
  'session from session_id claim in jwt does not exist',
  'session_expired',
  'session_not_found',
  'user_banned',
  'user_not_found',
];

const REFUSING_STATUS = new Set([400, 401, 403]);

/**
 * Whether a refused refresh ends the session. Only a plain verdict on the token does; an overloaded service, a proxy
 * or a sign-in page of a guest network answers with other things, and a session must outlive all of them.
 */
export function classifyRefreshError(status: unknown, body: unknown): 'terminal' | 'transient' {
  if (!REFUSING_STATUS.has(Number(status))) return 'transient';
  const { error, error_code, code, error_description, msg, message } = (body ?? {}) as AnswerBody;
  const texts = [error, error_code, code, error_description, msg, message].filter(
    (value) => typeof value === 'string',
  );
  if (texts.includes('invalid_grant')) return 'terminal';
  const prose = texts.join(' ').toLowerCase();
  return TERMINAL_REFRESH_PATTERNS.some((pattern) => prose.includes(pattern)) ? 'terminal' : 'transient';
}

export function refreshFailureText(status: number, body: AnswerBody): string {
  const { error_description, msg, error } = body;
  const reason = error_description ?? msg ?? error?.message ?? error;
  return typeof reason === 'string' ? reason : `Token refresh failed (HTTP ${status})`;
}

/** A token is renewed this long before it ends, so that requests under way never carry an expired one. */
const REFRESH_MARGIN_SEC = 300;

export interface TokenUser {
  id: string;
  email?: string;
  name?: string;
  user_metadata?: Record<string, unknown>;
}

/** Seconds until `expiresAtSec` (epoch seconds); 0 or less once the token has expired. */
export function getTokenTimeRemaining(expiresAtSec: number, nowMs: number = Date.now()): number {
  return expiresAtSec - Math.floor(nowMs / 1000);
}

/** Whether the token has expired or is about to. */
export function shouldRefreshToken(expiresAtSec: number, nowMs: number = Date.now()): boolean {
  return getTokenTimeRemaining(expiresAtSec, nowMs) <= REFRESH_MARGIN_SEC;
}

/** The wait before retry number `attempt` (from 0): doubled each time, never above `capMs`. */
export function calculateBackoffDelay(attempt: number, baseMs: number, capMs: number): number {
  return Math.min(capMs, baseMs * 2 ** attempt);
}

/** The user that an access token was issued to, or null when the token cannot be read. Verifies nothing. */
export function extractUserFromJwt(token: string): TokenUser | null {
  try {
    const payload = token.split('.')[1].replaceAll('-', '+').replaceAll('_', '/');
    const bytes = Uint8Array.from(atob(payload), (character) => character.charCodeAt(0));
    const claims: unknown = JSON.parse(new TextDecoder().decode(bytes));
    return userOfClaims(claims as Record<string, unknown>);
  } catch {
    return null;
  }
}

function userOfClaims({ sub, email, name, user_metadata }: Record<string, unknown>): TokenUser | null {
  if (typeof sub !== 'string' || sub === '') return null;
  const metadata =
    typeof user_metadata === 'object' && user_metadata !== null
      ? (user_metadata as Record<string, unknown>)
      : undefined;
  const fullName = [name, metadata?.full_name, metadata?.name].find(
    (candidate): candidate is string => typeof candidate === 'string' && candidate.trim() !== '',
  );
  return {
    id: sub,
    ...(typeof email === 'string' && { email }),
    ...(fullName !== undefined && { name: fullName }),
    ...(metadata && { user_metadata: metadata }),
  };
}

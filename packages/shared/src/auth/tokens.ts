/** A token is refreshed this long before it expires, so that no request starts with one that dies on the way. */
const REFRESH_MARGIN_SEC = 300;
/** The margin is at most this share of a token's life. A short-lived token would else be refreshed without end. */
const LARGEST_MARGIN = 0.25;

/** How long before its expiry a token is refreshed. */
export function refreshMarginSec(lifetimeSec: number | null): number {
  return Math.min(REFRESH_MARGIN_SEC, (lifetimeSec ?? Infinity) * LARGEST_MARGIN);
}

/** Seconds until a token expires, 0 or less once it has. */
export function getTokenTimeRemaining(expiresAtSec: number, nowMs = Date.now()): number {
  return expiresAtSec - nowMs / 1000;
}

/** Whether a token has expired or is about to. */
export function shouldRefreshToken(
  expiresAtSec: number,
  nowMs = Date.now(),
  lifetimeSec: number | null = null,
): boolean {
  return getTokenTimeRemaining(expiresAtSec, nowMs) <= refreshMarginSec(lifetimeSec);
}

/** The wait before retry number `attempt` (from 0): doubles each time, never above the cap. */
export function calculateBackoffDelay(attempt: number, baseMs: number, capMs: number): number {
  return Math.min(capMs, baseMs * 2 ** Math.max(0, attempt));
}

export interface TokenUser {
  id: string;
  email: string;
  name?: string;
  user_metadata?: Record<string, unknown>;
}

function claimsOf(token: string) {
  const payload = token.split('.')[1].replaceAll('-', '+').replaceAll('_', '/');
  const bytes = Uint8Array.from(atob(payload), (char) => char.charCodeAt(0));
  return JSON.parse(new TextDecoder().decode(bytes));
}

/** For how long an access token was given, or null when it doesn't say. */
export function tokenLifetimeSec(token: string): number | null {
  try {
    const { iat, exp } = claimsOf(token);
    return exp - iat > 0 ? exp - iat : null;
  } catch {
    return null;
  }
}

/**
 * A request's headers without the backend's public key in the place of a person's token, unless the key is a token
 * itself: those of the newer kind are refused there.
 */
export function withoutKeyAsToken(
  headers: ConstructorParameters<typeof Headers>[0],
  publicKey: string,
): Headers {
  const cleaned = new Headers(headers);
  if (!isToken(publicKey) && cleaned.get('Authorization') === `Bearer ${publicKey}`) {
    cleaned.delete('Authorization');
  }
  return cleaned;
}

/** Whether a key of the backend has the form of a token. */
export const isToken = (key: string): boolean => /^[^.]*\.[^.]*\.[^.]*$/.test(key);

/**
 * The user that an access token names, or null when it names none. The signature is the backend's business: what
 * this answers is for display and for telling two accounts apart, never for granting anything.
 */
export function extractUserFromJwt(token: string): TokenUser | null {
  try {
    const claims = claimsOf(token);
    if (typeof claims?.sub !== 'string' || claims.sub === '') return null;
    const metadata = claims.user_metadata;
    const name = claims.name ?? metadata?.name ?? metadata?.full_name;
    return {
      id: claims.sub,
      email: typeof claims.email === 'string' ? claims.email : '',
      ...(typeof name === 'string' && name !== '' && { name }),
      ...(metadata !== null && typeof metadata === 'object' && { user_metadata: metadata }),
    };
  } catch {
    return null;
  }
}

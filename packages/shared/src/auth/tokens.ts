/** A token is refreshed this long before it expires, so that no request starts with one that dies on the way. */
const REFRESH_MARGIN_SEC = 300;

/** Seconds until a token expires, 0 or less once it has. */
export function getTokenTimeRemaining(expiresAtSec: number, nowMs = Date.now()): number {
  return expiresAtSec - nowMs / 1000;
}

/** Whether a token has expired or is about to. */
export function shouldRefreshToken(expiresAtSec: number, nowMs = Date.now()): boolean {
  return getTokenTimeRemaining(expiresAtSec, nowMs) <= REFRESH_MARGIN_SEC;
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

/**
 * The user that an access token names, or null when it names none. The signature is the backend's business: what
 * this answers is for display and for telling two accounts apart, never for granting anything.
 */
export function extractUserFromJwt(token: string): TokenUser | null {
  try {
    const payload = token.split('.')[1].replaceAll('-', '+').replaceAll('_', '/');
    const bytes = Uint8Array.from(atob(payload), (char) => char.charCodeAt(0));
    const claims = JSON.parse(new TextDecoder().decode(bytes));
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

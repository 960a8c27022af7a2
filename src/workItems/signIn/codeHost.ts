import { isFilledText, isRecord, parseJson } from '@workmosaic/shared';
import type { Clock } from '../../utils/timers.ts';
import { codeError } from './signInErrors.ts';
import { MCP_CALL_TIMEOUT_MS } from './vendorClient.ts';

/** The code host's addresses, and the app that is registered there. */
export interface CodeHost {
  clientId: string;
  clientSecret: string;
  apiBase: string;
  oauthBase: string;
  clock: Clock;
  timeoutMs?: number;
  fetch?: typeof fetch;
}

/** The stored credential. The times are epoch milliseconds, or null for tokens that never expire. */
export interface AppPair {
  kind: 'github_app';
  access_token: string;
  access_expires_at: number | null;
  refresh_token: string | null;
  refresh_expires_at: number | null;
  login: string | null;
}

type TokenAnswer = { pair: AppPair; error?: undefined } | { error: string; pair?: undefined };

export function isAppPair(state: unknown): state is AppPair {
  return isRecord(state) && state.kind === 'github_app' && typeof state.access_token === 'string';
}

export function isExpired(expiresAt: number | null, atMs: number): boolean {
  return typeof expiresAt === 'number' && expiresAt <= atMs;
}

/** One request, with a time limit that covers the body too. */
export async function send(host: CodeHost, url: URL, init: RequestInit) {
  const limit = new AbortController();
  const stopTimer = host.clock.after(host.timeoutMs ?? MCP_CALL_TIMEOUT_MS, () => limit.abort());
  try {
    // A body holds tokens and the app's secret, which a redirect could have sent once more, to another server.
    const redirect = init.body ? 'error' : 'follow';
    const response = await (host.fetch ?? fetch)(url, { ...init, redirect, signal: limit.signal });
    return { ok: response.ok, status: response.status, text: await response.text() };
  } finally {
    stopTimer();
  }
}

/** Asks the token endpoint for a pair of tokens. A refusal can come with any HTTP status, so the body decides. */
export async function requestPair(host: CodeHost, fields: Record<string, string>): Promise<TokenAnswer> {
  const response = await send(host, new URL('login/oauth/access_token', host.oauthBase), {
    method: 'POST',
    headers: { Accept: 'application/json', 'Content-Type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams({ client_id: host.clientId, client_secret: host.clientSecret, ...fields }),
  }).catch(() => null);
  const body = parseJson(response?.text);
  if (!isRecord(body)) throw codeError('github_unavailable');
  if (isFilledText(body.error)) return { error: body.error };
  if (!response?.ok || !isFilledText(body.access_token)) throw codeError('github_unavailable');
  const after = (seconds: unknown) =>
    Number(seconds) > 0 ? host.clock.now() + Number(seconds) * 1000 : null;
  return {
    pair: {
      kind: 'github_app',
      access_token: body.access_token,
      access_expires_at: after(body.expires_in),
      refresh_token: isFilledText(body.refresh_token) ? body.refresh_token : null,
      refresh_expires_at: after(body.refresh_token_expires_in),
      login: null,
    },
  };
}

/** Spends the refresh token: the code host takes each only once. */
export function requestRefresh(host: CodeHost, refreshToken: string): Promise<TokenAnswer> {
  return requestPair(host, { grant_type: 'refresh_token', refresh_token: refreshToken });
}

/** Returns whether the code host has confirmed the revocation. Never throws. */
export async function revokeToken(host: CodeHost, accessToken: string): Promise<boolean> {
  try {
    const url = new URL(`applications/${encodeURIComponent(host.clientId)}/token`, host.apiBase);
    const { status } = await send(host, url, {
      method: 'DELETE',
      headers: {
        Accept: 'application/vnd.github+json',
        'Content-Type': 'application/json',
        Authorization: `Basic ${Buffer.from(`${host.clientId}:${host.clientSecret}`).toString('base64')}`,
      },
      body: JSON.stringify({ access_token: accessToken }),
    });
    return status === 204;
  } catch {
    return false;
  }
}

/** Revokes a stored pair of tokens. That needs a valid access token, so an expired one is renewed first. */
export async function revokePair(state: unknown, host: CodeHost): Promise<boolean> {
  if (!isAppPair(state) || !host.clientId || !host.clientSecret) return false;
  const { access_token, access_expires_at, refresh_token, refresh_expires_at } = state;
  const now = host.clock.now();
  if (!isExpired(access_expires_at, now) || !refresh_token || isExpired(refresh_expires_at, now)) {
    return revokeToken(host, access_token);
  }
  const renewed = await requestRefresh(host, refresh_token).catch(() => null);
  return renewed?.pair ? revokeToken(host, renewed.pair.access_token) : false;
}

import { isRecord, ONE_MINUTE_MS } from '@workmosaic/shared';
import { createPkcePair } from '../../auth/index.ts';
import {
  type AppPair,
  type CodeHost,
  isAppPair,
  isExpired,
  requestPair,
  requestRefresh,
  revokePair,
  revokeToken,
  send,
} from './codeHost.ts';
import { inTurn } from './inTurn.ts';
import { makeOAuthState, startLoopback } from './loopback.ts';
import { codeError, needsReconnect, ReconnectRequired } from './signInErrors.ts';
import type { SignInResult, VendorClient, VendorClientOptions } from './vendorClient.ts';

const REFRESH_SKEW_MS = 5 * ONE_MINUTE_MS;
/** Errors of a sign-in that the person can do something about, and is therefore told. */
const USER_EXCHANGE_ERRORS = ['bad_verification_code', 'unverified_user_email'];
const FINAL_REFRESH_ERRORS = new Map([
  ['bad_refresh_token', 'refresh_rejected'],
  ['incorrect_client_credentials', 'secret_rejected'],
]);

export interface AppTokenClientOptions extends VendorClientOptions, CodeHost {
  callbackPath: string;
  /** Sent with every call of the API. */
  headers: Readonly<Record<string, string>>;
  log(code: string): void;
}

interface CallSettings {
  method?: string;
  headers?: Record<string, string>;
  body?: string;
}

export interface AppTokenClient extends VendorClient {
  /** Answers the parsed body, or null for an empty one. */
  request(path: string, settings?: CallSettings): Promise<unknown>;
}

/** The code host's API under a token of the registered app, which the person authorizes in the browser. */
export function createAppTokenClient(options: AppTokenClientOptions): AppTokenClient {
  let token = '';
  return {
    async connect() {
      token = await ensureFresh(options);
    },

    async connectInteractive({ abandonMs } = {}) {
      const pair = await signIn(options, abandonMs);
      const result = await replaceStored(options, pair);
      token = pair.access_token;
      return result;
    },

    async request(path, settings) {
      if (!token) throw new Error('not_connected');
      const used = token;
      try {
        return await callApi(options, used, path, settings);
      } catch (error) {
        if (!needsReconnect(error)) throw error;
        token = await ensureFresh(options, used);
        return callApi(options, token, path, settings);
      }
    },

    async close() {
      token = '';
    },
  };
}

async function callApi(
  options: AppTokenClientOptions,
  token: string,
  path: string,
  settings: CallSettings = {},
): Promise<unknown> {
  const url = new URL(path, options.apiBase);
  // Paths are built from the vendor's data, which must never lead the token elsewhere.
  if (url.origin !== new URL(options.apiBase).origin) throw new Error('cross_origin_request');
  const { ok, status, text } = await send(options, url, {
    ...settings,
    headers: {
      Authorization: `Bearer ${token}`,
      Accept: 'application/json',
      ...options.headers,
      ...settings.headers,
    },
  });
  if (status === 401) throw new ReconnectRequired('unauthorized');
  // The code host limits the rate with the same status with which it refuses a single resource.
  if (status === 403 && /rate limit/i.test(text)) throw new Error('rate_limited');
  if (!ok) throw new Error(`http_${status}`);
  try {
    return text === '' ? null : JSON.parse(text);
  } catch {
    throw new Error('bad_json');
  }
}

/** Returns an access token that should work. `staleToken` is one that the code host has just refused. */
const ensureFresh = (options: AppTokenClientOptions, staleToken?: string): Promise<string> =>
  inTurn(options.tokenStore.key(options.source), () => loadFresh(options, staleToken));

async function loadFresh(options: AppTokenClientOptions, staleToken?: string): Promise<string> {
  const { tokenStore, source, clock } = options;
  const stored = await tokenStore.load(source);
  if (!isAppPair(stored)) throw new ReconnectRequired('no_tokens');
  const isUsable = staleToken
    ? stored.access_token !== staleToken
    : !isExpired(stored.access_expires_at, clock.now() + REFRESH_SKEW_MS);
  if (isUsable) return stored.access_token;
  if (!stored.refresh_token) throw new ReconnectRequired('unauthorized');
  if (isExpired(stored.refresh_expires_at, clock.now())) throw new ReconnectRequired('refresh_expired');
  return refresh(options, stored.refresh_token, stored.login);
}

async function refresh(
  options: AppTokenClientOptions,
  refreshToken: string,
  login: string | null,
): Promise<string> {
  const { tokenStore, source, log } = options;
  const answer = await requestRefresh(options, refreshToken).catch(() => null);
  if (!answer?.pair) {
    const final = FINAL_REFRESH_ERRORS.get(answer?.error ?? '');
    log(final ?? 'refresh_unavailable');
    throw final ? new ReconnectRequired(final) : codeError('refresh_unavailable');
  }
  const renewed = { ...answer.pair, login };
  const stored = await tokenStore.update(source, (pair) =>
    isAppPair(pair) && pair.refresh_token === refreshToken ? renewed : null,
  );
  if (stored === renewed) {
    log('refresh_ok');
    return renewed.access_token;
  }
  // The person has disconnected or signed in anew meanwhile.
  void revokeToken(options, renewed.access_token);
  if (!isAppPair(stored)) throw new ReconnectRequired('disconnected');
  return stored.access_token;
}

/** Signs in and returns the tokens without storing them, so a sign-in that fails leaves the old credential in place. */
async function signIn(options: AppTokenClientOptions, abandonMs?: number): Promise<AppPair> {
  if (!options.clientId || !options.clientSecret) throw codeError('github_unavailable');
  if (!(await options.tokenStore.available())) throw new Error('keychain_unavailable');
  const { verifier, challenge } = createPkcePair();
  const state = makeOAuthState();
  const loopback = await startLoopback({
    abandonMs,
    expectedState: () => state,
    path: options.callbackPath,
    timers: options.clock,
  });
  try {
    const query = new URLSearchParams({
      client_id: options.clientId,
      redirect_uri: loopback.url,
      state,
      code_challenge: challenge,
      code_challenge_method: 'S256',
    });
    await options.openExternal(new URL(`login/oauth/authorize?${query}`, options.oauthBase).href);
    const fields = { code: await loopback.code, code_verifier: verifier, redirect_uri: loopback.url };
    const { pair, error } = await requestPair(options, fields);
    if (pair) return { ...pair, login: await readLogin(options, pair.access_token) };
    if (error === 'incorrect_client_credentials') options.log('secret_rejected');
    throw codeError(USER_EXCHANGE_ERRORS.includes(error) ? error : 'github_unavailable');
  } finally {
    loopback.close();
  }
}

async function readLogin(options: AppTokenClientOptions, token: string): Promise<string | null> {
  try {
    const user = await callApi(options, token, 'user');
    return isRecord(user) && typeof user.login === 'string' ? user.login : null;
  } catch {
    void revokeToken(options, token);
    throw codeError('github_unavailable');
  }
}

/** Stores the new pair of tokens, and revokes the old one at the code host. */
async function replaceStored(options: AppTokenClientOptions, pair: AppPair): Promise<SignInResult> {
  const replaced = await options.tokenStore.load(options.source).catch(() => null);
  await options.tokenStore.save(options.source, pair);
  void revokePair(replaced, options);
  return typeof replaced?.api_token === 'string' ? { notice: 'token_replaced' } : {};
}

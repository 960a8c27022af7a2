import { createClient, type SupabaseClient } from '@supabase/supabase-js';
import { messageOf, withoutKeyAsToken } from '@workmosaic/shared';
import WebSocket from 'ws';
import { appConfig } from '../utils/appConfig.ts';
import { fetchBackend } from '../utils/fetchBackend.ts';
import { sendWithToken, type TokenRenewal } from '../utils/sendWithToken.ts';

export const REQUEST_LIMIT_MS = 60_000;
/** Stands in for a missing key: the client's library accepts none that is empty. */
const NO_KEY = 'no-key-configured';

export type AccessTokenProvider = () => Promise<string | null | undefined>;

let accessTokenProvider: AccessTokenProvider | null = null;
let renewToken: TokenRenewal | null = null;

/** Installs the one source of access tokens. The data client asks it before every request. */
export function setAccessTokenProvider(
  provider: AccessTokenProvider | null,
  renewal: TokenRenewal | null = null,
): void {
  accessTokenProvider = provider;
  renewToken = renewal;
}

async function accessToken(): Promise<string | null> {
  try {
    return (await accessTokenProvider?.()) || null;
  } catch (error) {
    console.error('[SUPABASE] Access-token provider failed:', messageOf(error));
    return null;
  }
}

export async function fetchSigned(input: RequestInfo | URL, init: RequestInit = {}): Promise<Response> {
  const headers = withoutKeyAsToken(init.headers, appConfig.supabaseAnonKey);
  const token = /^Bearer (.+)/.exec(headers.get('Authorization') ?? '')?.[1];
  const ask = () => fetchBackend(input, { ...init, headers }).then(refuseEmptyAnswer);
  // A stream can be sent only once.
  if (!token || init.body instanceof ReadableStream) return ask();
  const send = (bearer: string) => {
    headers.set('Authorization', `Bearer ${bearer}`);
    return ask();
  };
  return sendWithToken(token, send, renewToken);
}

/**
 * Where it has nothing to say, the backend answers with status 204. A plain success without a word comes from something
 * on the way: the request was never carried out, and the data client would take it for done.
 */
function refuseEmptyAnswer(response: Response): Response {
  const isEmpty = response.status === 200 && response.headers.get('Content-Length') === '0';
  if (isEmpty) throw new Error('An empty answer came in place of the backend’s');
  return response;
}

function fetchWithLimit(input: RequestInfo | URL, init: RequestInit = {}): Promise<Response> {
  const limit = AbortSignal.timeout(REQUEST_LIMIT_MS);
  return fetchSigned(input, {
    ...init,
    signal: init.signal ? AbortSignal.any([init.signal, limit]) : limit,
  });
}

/**
 * Owns the client for tables, procedures and storage. It never holds a session: a second holder of the refresh
 * token could consume it behind the authentication manager's back, and the backend would then end the session.
 */
export class SupabaseClientManager {
  #client: SupabaseClient | null = null;
  #url = '';

  /** Follows the configuration, which a developer's environment file changes after this module was loaded. */
  getClient(): SupabaseClient {
    const { supabaseUrl, supabaseAnonKey } = appConfig;
    if (this.#client && this.#url === supabaseUrl) return this.#client;
    this.#url = supabaseUrl;
    if (!supabaseAnonKey) {
      console.error('[SUPABASE] No anon key found. Supabase functionality will not work.');
    }
    this.#client = createClient(supabaseUrl, supabaseAnonKey || NO_KEY, {
      accessToken,
      global: { fetch: fetchWithLimit },
      // biome-ignore lint/suspicious/noExplicitAny: the package's socket and the library's type of one differ in name only
      realtime: { transport: WebSocket as any },
    });
    console.log('[SUPABASE] Data client created (auth owned by AuthManager)');
    return this.#client;
  }
}

export const supabaseClientManager = new SupabaseClientManager();

/** The data client that the whole process shares. */
export function getSupabaseClient(): SupabaseClient {
  return supabaseClientManager.getClient();
}

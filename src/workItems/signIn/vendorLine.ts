import { UnauthorizedError } from '@modelcontextprotocol/sdk/client/auth.js';
import { StreamableHTTPError } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { needsReconnect, ReconnectRequired } from './signInErrors.ts';

const REFUSED = [400, 401];

/**
 * The requests of one MCP connection. The library takes every refresh that fails for a reason to sign in again; this
 * sees the answers, and tells a vendor that refuses the tokens from one that is only out of order.
 */
export function createVendorLine(endpoint: URL, send: typeof fetch) {
  const closing = new AbortController();
  /** Of a refresh that has not led to an answer yet. */
  let refreshStatus: number | null = null;
  let isOutOfOrder = false;

  async function askAuthorizationServer(target: string | URL, init: RequestInit): Promise<Response> {
    // After a discovery that failed the library guesses the server's address, and would register anew there.
    if (isOutOfOrder) throw new Error('authorization_server_unavailable');
    const response = await send(target, { ...init, signal: closing.signal }).catch((error: unknown) => {
      isOutOfOrder = true;
      throw error;
    });
    if (response.status === 429 || response.status >= 500) isOutOfOrder = true;
    if (init.body instanceof URLSearchParams && init.body.has('refresh_token'))
      refreshStatus = response.status;
    return response;
  }

  return {
    async fetch(target: string | URL, init: RequestInit = {}): Promise<Response> {
      if (String(target) !== endpoint.href) return askAuthorizationServer(target, init);
      // The stream of a server's own news: nothing here listens, and it could start a refresh out of turn.
      const opensNews = init.method === 'GET' && !new Headers(init.headers).has('last-event-id');
      if (opensNews) return new Response(null, { status: 405 });
      const response = await send(target, init);
      if (response.ok) refreshStatus = null;
      return response;
    },

    /** What a failure of the library means for the connection. */
    explain(error: unknown): unknown {
      const isRefused = refreshStatus !== null && REFUSED.includes(refreshStatus);
      const isUnauthorized =
        error instanceof UnauthorizedError || (error instanceof StreamableHTTPError && error.code === 401);
      if (!needsReconnect(error))
        return isRefused || isUnauthorized ? new ReconnectRequired('unauthorized') : error;
      const isUnsure = !isRefused && (isOutOfOrder || refreshStatus !== null);
      return isUnsure ? new Error('refresh_unavailable') : error;
    },

    close: () => closing.abort(),
  };
}

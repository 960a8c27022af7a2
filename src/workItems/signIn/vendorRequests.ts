import { UnauthorizedError } from '@modelcontextprotocol/sdk/client/auth.js';
import { StreamableHTTPError } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { needsReconnect, ReconnectRequired } from './signInErrors.ts';

const REFUSED = [400, 401];

/**
 * Sends the requests of one MCP connection and watches the answers. The MCP library asks for a new sign-in after every
 * refresh that fails, even when the vendor is only unavailable and hasn't refused the tokens.
 */
export function createVendorRequests(endpoint: URL, send: typeof fetch) {
  const closing = new AbortController();
  /** The HTTP status of the last refresh; null again after a call has worked. */
  let refreshStatus: number | null = null;
  /** The tokens are good, but a refresh never allows more than the person once did. */
  let lacksScope = false;
  let isUnavailable = false;

  async function askAuthorizationServer(target: string | URL, init: RequestInit): Promise<Response> {
    // After a discovery that failed, the library would guess the authorization server's address and register there.
    if (isUnavailable) throw new Error('authorization_server_unavailable');
    const response = await send(target, { ...init, signal: closing.signal }).catch((error: unknown) => {
      isUnavailable = true;
      throw error;
    });
    if (response.status === 429 || response.status >= 500) isUnavailable = true;
    if (init.body instanceof URLSearchParams && init.body.has('refresh_token'))
      refreshStatus = response.status;
    return response;
  }

  return {
    async fetch(target: string | URL, init: RequestInit = {}): Promise<Response> {
      if (String(target) !== endpoint.href) return askAuthorizationServer(target, init);
      // The library opens a stream for the server's notifications. Nothing here reads them, and the request could start
      // a refresh while another client has its turn.
      const opensNotifications = init.method === 'GET' && !new Headers(init.headers).has('last-event-id');
      if (opensNotifications) return new Response(null, { status: 405 });
      const response = await send(target, init);
      if (response.ok) refreshStatus = null;
      lacksScope = /insufficient_scope/.test(response.headers.get('www-authenticate') ?? '');
      return response;
    },

    /** Turns the library's error into the one to report: `ReconnectRequired` only if the vendor refused the tokens. */
    explain(error: unknown): unknown {
      const isRefused = lacksScope || (refreshStatus !== null && REFUSED.includes(refreshStatus));
      const isUnauthorized =
        error instanceof UnauthorizedError || (error instanceof StreamableHTTPError && error.code === 401);
      if (!needsReconnect(error))
        return isRefused || isUnauthorized ? new ReconnectRequired('unauthorized') : error;
      const isUnsure = !isRefused && (isUnavailable || refreshStatus !== null);
      return isUnsure ? new Error('refresh_unavailable') : error;
    },

    close: () => closing.abort(),
  };
}

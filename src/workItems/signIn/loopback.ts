import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { ONE_MINUTE_MS } from '@workmosaic/shared';
import type { Timers } from '../../utils/timers.ts';
import { codeError } from './signInErrors.ts';

export const OAUTH_ABANDON_MS = 5 * ONE_MINUTE_MS;
export const DEFAULT_CALLBACK_PATH = '/callback';

const PAGES = {
  connected: { status: 200, text: 'Workmosaic is connected. You can close this tab.' },
  failed: { status: 400, text: 'The connection did not complete. You can close this tab and try again.' },
};

export interface LoopbackOptions {
  /** Asked at every request: the listener may be up before the sign-in has a state. */
  expectedState(): string | undefined;
  timers: Timers;
  abandonMs?: number;
  path?: string;
}

export interface Loopback {
  /** Where the vendor is to send the browser. */
  url: string;
  /** Settled by the first of the vendor's code, its refusal, the time limit and `close`. */
  code: Promise<string>;
  close(): void;
}

/** A random value that ties the browser's return to the sign-in that opened the browser. */
export function makeOAuthState(): string {
  return randomBytes(16).toString('hex');
}

/** Listens, for one sign-in and on this machine alone, for the browser to come back with the authorization code. */
export async function startLoopback(options: LoopbackOptions): Promise<Loopback> {
  const { expectedState, timers, abandonMs = OAUTH_ABANDON_MS, path = DEFAULT_CALLBACK_PATH } = options;
  let succeed: (code: string) => void;
  let fail: (reason: string) => void;
  const code = new Promise<string>((resolve, reject) => {
    succeed = resolve;
    fail = (reason) => reject(codeError(`oauth_${reason}`));
  });
  // A sign-in that fails on its way to the browser never waits for the code.
  code.catch(() => undefined);

  const server = createServer(({ url = '' }, response) => {
    if (url.split('?', 1)[0] !== path) return void response.writeHead(404).end();
    const query = new URLSearchParams(url.slice(path.length));
    const [error, given, state] = [query.get('error'), query.get('code'), expectedState()];
    // Any page can open this address too. Without the state, not even a refusal ends the wait.
    const isVendors = state !== undefined && query.get('state') === state;
    if (isVendors && error) sendPage(response, 'failed', () => fail(error.replace(/[^A-Za-z_]/g, '')));
    else if (isVendors && given) sendPage(response, 'connected', () => succeed(given));
    else sendPage(response, 'failed');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const stopTimer = timers.after(abandonMs, () => fail('abandoned'));

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`,
    code,
    close() {
      stopTimer();
      fail('closed');
      server.close();
      server.closeAllConnections();
    },
  };
}

/** `afterwards` may close the listener, so it is called only when the page has been sent. */
function sendPage(response: ServerResponse, page: keyof typeof PAGES, afterwards = () => {}): void {
  const { status, text } = PAGES[page];
  response.once('close', afterwards);
  response.writeHead(status, { 'Content-Type': 'text/html; charset=utf-8' }).end(`<!doctype html>
<html lang="en"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<meta name="color-scheme" content="light dark"><title>Workmosaic</title></head>
<body style="margin:0;min-height:100vh;display:grid;place-items:center;font:16px/24px system-ui,sans-serif">
<p style="padding:32px;text-align:center">${text}</p></body></html>`);
}

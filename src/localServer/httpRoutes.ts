import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import type { Socket } from 'node:net';
import { isRecord, LOOPBACK_HOSTS, messageOf } from '@workmosaic/shared';
import type { OsName } from '../platform/platform.ts';
import type { ExtensionClients } from './extensionClients.ts';
import type { Answer, ExtensionCommands } from './extensionCommands.ts';
import type { ExtensionAccount } from './extensionSessions.ts';
import { isNestedTooDeeply, LONGEST_MESSAGE_BYTES, offeredSession } from './payloads.ts';
import type { LinkSettings, SettingsExchange } from './settingsExchange.ts';
import type { WindowClaims } from './windowClaims.ts';

const EXTENSION_ORIGIN = /^(chrome|moz|safari-web)-extension:\/\//;
const ONLY_EXTENSIONS = "Only Workmosaic's browser extensions may connect";
const EVERY_ORIGIN = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Methods': 'GET,PUT,POST,DELETE,OPTIONS',
  'Access-Control-Allow-Headers': 'Content-Type, Authorization, x-api-key',
};

interface Needs {
  apiKey: string;
  getPort(): number | null;
  admittedIds: readonly string[] | null;
  /** Undefined where nobody tells. */
  os: OsName | undefined;
  settingsManager: LinkSettings;
  clients: ExtensionClients;
  commands: ExtensionCommands;
  exchange: SettingsExchange;
  claims: WindowClaims;
  getAccount(): ExtensionAccount | null;
  isSomebodyElses(connection: Socket): Promise<boolean>;
  now(): number;
  tellConnected(clientId: string): void;
  removeClient(clientId: string): void;
}

type Fields = Record<string, unknown>;
type Reply = Answer | (object & { httpStatus?: number });
/** Is given the fields of a POST request's body, or of another request's query. */
type Route = (fields: Fields, request: IncomingMessage) => Reply | Promise<Reply>;

/**
 * Whether a request came by one of this machine's own names. A web page whose host name was pointed at this machine
 * looks like a page of this server to the browser; its host name still gives it away.
 */
export function isOwnHost({ headers }: IncomingMessage, port: number | null): boolean {
  const host = headers.host?.toLowerCase();
  return LOOPBACK_HOSTS.some((name) => host === `${name}:${port}`);
}

/**
 * Whether a page of this machine asks. One that another program served on this very port may still be open: it counts
 * as a page of this server, and its requests name no origin. An extension is never of the same site.
 */
export function isFromLocalPage({ headers }: IncomingMessage): boolean {
  return ['same-origin', 'same-site'].includes(String(headers['sec-fetch-site']));
}

/**
 * Whether a page of any site asks. Browsers name the site, or say by the mode that something is only to be shown or loaded,
 * such as a frame or a picture.
 */
export function isFromWebPage({ headers }: IncomingMessage): boolean {
  const { origin, 'sec-fetch-mode': mode } = headers;
  return (
    mode === 'navigate' || mode === 'no-cors' || (origin !== undefined && !EXTENSION_ORIGIN.test(origin))
  );
}

/**
 * Whether an extension asks that isn't this program's. Chromium browsers name the extension with sockets and POSTs, but
 * not with GETs; the ids of other browsers are random.
 */
export function isOtherExtension(
  { headers }: IncomingMessage,
  admittedIds: readonly string[] | null,
): boolean {
  const [, id] = /^chrome-extension:\/\/(.+)/.exec(headers.origin ?? '') ?? [];
  return id !== undefined && admittedIds !== null && !admittedIds.includes(id);
}

/**
 * Every route of the link, without a web framework between: extensions without a socket report each visit here, and
 * the routing of a framework costs several times what a visit does.
 */
export function createRequestListener(needs: Needs): RequestListener {
  const openRoutes = new Map(Object.entries(discoveryRoutes(needs)));
  const routes = new Map(Object.entries({ ...settingsRoutes(needs), ...commandRoutes(needs) }));

  const answer = async (request: IncomingMessage): Promise<Reply> => {
    if (!isOwnHost(request, needs.getPort())) return refusal(403, 'Unknown host');
    if (isFromLocalPage(request) || isOtherExtension(request, needs.admittedIds)) {
      return refusal(403, ONLY_EXTENSIONS);
    }
    if (request.method === 'OPTIONS') return {};
    const [path, query] = (request.url ?? '').split('?', 2);
    const name = `${request.method} ${path}`;
    const open = openRoutes.get(name);
    // The key is checked before the body is read, so that nobody without it can fill this program's memory.
    if (!open && request.headers['x-api-key'] !== needs.apiKey) {
      return refusal(401, 'Invalid or missing API key');
    }
    const route = open ?? routes.get(name);
    if (!route) return refusal(404, 'Not found');
    const fields = request.method === 'POST' ? await readJson(request) : queryFields(query);
    return isNestedTooDeeply(fields) ? refusal(400, 'Nested too deeply') : run(route, fields, request);
  };

  return (request, response) => {
    answer(request)
      .catch((error: Error) => {
        console.error('[LocalServer] Unreadable request:', error.message);
        return refusal(500, 'Internal server error');
      })
      .then((reply) => send(response, reply));
  };
}

async function run(route: Route, fields: Fields, request: IncomingMessage): Promise<Reply> {
  try {
    return await route(fields, request);
  } catch (error) {
    console.error(`[LocalServer] ${request.url} failed:`, error);
    return refusal(500, messageOf(error));
  }
}

function send(
  response: ServerResponse,
  { httpStatus = 200, ...body }: Reply & { httpStatus?: number },
): void {
  const text = JSON.stringify(body);
  response.writeHead(httpStatus, {
    ...EVERY_ORIGIN,
    // A browser could give a cached answer to a page that the server would refuse.
    'Cache-Control': 'no-store',
    'Content-Type': 'application/json; charset=utf-8',
    'Content-Length': Buffer.byteLength(text),
  });
  response.end(text);
}

const refusal = (httpStatus: number, error: string): Answer => ({ success: false, error, httpStatus });

/** Throws for a body that is no JSON. A value other than an object gives no fields. */
async function readJson(request: IncomingMessage): Promise<Fields> {
  const text = await readText(request);
  const body: unknown = text === '' ? null : JSON.parse(text);
  return isRecord(body) ? body : {};
}

function readText(request: IncomingMessage): Promise<string> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = [];
    let bytes = 0;
    const collect = (chunk: Buffer) => {
      bytes += chunk.length;
      if (bytes <= LONGEST_MESSAGE_BYTES) {
        chunks.push(chunk);
        return;
      }
      request.off('data', collect).resume();
      reject(new Error('The body is too long'));
    };
    request.on('data', collect).on('error', reject);
    request.on('end', () => resolve(Buffer.concat(chunks).toString('utf8')));
  });
}

const queryFields = (query: string | undefined): Fields =>
  query ? Object.fromEntries(new URLSearchParams(query)) : {};

function discoveryRoutes({ apiKey, getPort, clients, isSomebodyElses, now }: Needs): Record<string, Route> {
  return {
    'GET /health': () => ({
      status: 'healthy',
      timestamp: now(),
      connectedClients: clients.connectedClients.size,
    }),
    'GET /info': async (_fields, request) => {
      if (isFromWebPage(request)) return refusal(403, ONLY_EXTENSIONS);
      // Another person's extension is refused, and tries the next ports until it finds that person's program.
      if (await isSomebodyElses(request.socket)) return refusal(403, "This is somebody else's program");
      return {
        name: 'Workmosaic Desktop Server',
        version: '1.0.0',
        apiKey,
        port: getPort(),
        endpoints: { settings: '/api/settings', health: '/health' },
      };
    },
  };
}

function settingsRoutes(needs: Needs): Record<string, Route> {
  const { settingsManager, exchange, commands, now, os } = needs;
  const isInSafari = ({ headers: { origin } }: IncomingMessage) =>
    os === 'darwin' && origin?.startsWith('safari-web-extension://') === true;
  return {
    'GET /api/settings': () => ({ success: true, data: settingsManager.getSettings(), timestamp: now() }),
    'POST /api/handshake': (fields, request) =>
      exchange.handshakeRest(fields, isInSafari(request), needs.tellConnected),
    'POST /api/settings/update': async (fields) => {
      const answer = await commands.updateSettings(fields.updates, contextOf(fields));
      return answer.success ? { ...answer, settingsVersion: exchange.settingsVersion } : answer;
    },
    'GET /api/poll': (query) =>
      exchange.poll(query) ?? { httpStatus: 410, success: false, rehandshake: true },
    'POST /api/disconnect': ({ clientId }) => {
      if (typeof clientId === 'string') needs.removeClient(clientId);
      return { success: true };
    },
  };
}

function commandRoutes({ commands, claims, getAccount }: Needs): Record<string, Route> {
  return {
    'POST /api/command/block-fired': (fields) => commands.fireBlock(fields, contextOf(fields), 'http'),
    'POST /api/command/use-unblock': (fields) => commands.useUnblock(contextOf(fields)),
    // Older extensions still send this request.
    'POST /api/command/block-break': () => ({ success: true }),
    'POST /api/activity-entry': (fields) => commands.reportActivity(fields),
    'POST /api/activity-delta': (fields) => commands.reportTypedLines(fields),
    'POST /api/open-settings': () => commands.openSettings(),
    'POST /api/open-bug-report': () => commands.openBugReport(),
    'POST /api/focus-app': () => commands.focusApp(),
    'POST /api/window-claim': ({ action, claimId, reason }) => {
      if (action === 'claimed') claims.handleWindowClaimed(claimId);
      else claims.handleWindowClaimSkip(claimId, reason);
      return { success: true };
    },
    'POST /api/auth-session': async ({ session }) => {
      const offered = offeredSession(session);
      if (!offered) return refusal(400, 'Missing session data');
      await getAccount()?.adoptExternalSession(offered);
      return { success: true };
    },
  };
}

const contextOf = ({ clientId }: Fields) => ({
  originIsSafari: true,
  originClientId: typeof clientId === 'string' ? clientId : null,
});

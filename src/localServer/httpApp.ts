import express, { type ErrorRequestHandler, type Express, type RequestHandler } from 'express';
import type { ExtensionClients } from './extensionClients.ts';
import type { Answer, ExtensionCommands } from './extensionCommands.ts';
import type { ExtensionAccount } from './extensionSessions.ts';
import { isRecord, offeredSession } from './payloads.ts';
import type { LinkSettings, SettingsExchange } from './settingsExchange.ts';
import type { WindowClaims } from './windowClaims.ts';

const BODY_LIMIT = '1mb';
const EXTENSION_ORIGIN = /^(chrome|moz|safari-web)-extension:\/\//;

interface Needs {
  apiKey: string;
  getPort(): number | null;
  settingsManager: LinkSettings;
  clients: ExtensionClients;
  commands: ExtensionCommands;
  exchange: SettingsExchange;
  claims: WindowClaims;
  getAccount(): ExtensionAccount | null;
  now(): number;
  tellConnected(clientId: string): void;
  removeClient(clientId: string): void;
}

type Fields = Record<string, unknown>;
type Reply = Answer | (object & { httpStatus?: number });

/** Every route of the link. Extensions without a socket live on these alone. */
export function createHttpApp(needs: Needs): Express {
  const app = express();
  app.disable('x-powered-by').disable('etag');
  app.use(refuseForeignHosts(needs.getPort), allowEveryOrigin, express.json({ limit: BODY_LIMIT }));
  addDiscovery(app, needs);
  app.use(requireKey(needs.apiKey));
  addSettings(app, needs);
  addCommands(app, needs);
  app.use((_request, response) => void response.status(404).json({ success: false, error: 'Not found' }));
  app.use(answerUnexpected);
  return app;
}

/**
 * Lets only requests to this machine's own names pass. A web page whose host name was pointed at this machine looks
 * like a page of this server to the browser; its host name still gives it away.
 */
export function refuseForeignHosts(getPort: () => number | null): RequestHandler {
  return (request, response, next) => {
    const { host = '' } = request.headers;
    const port = getPort();
    if (['127.0.0.1', 'localhost', '[::1]'].some((name) => host.toLowerCase() === `${name}:${port}`)) {
      next();
      return;
    }
    response.writeHead(403, { 'Content-Type': 'application/json' });
    response.end('{"success":false,"error":"Unknown host"}');
  };
}

const allowEveryOrigin: RequestHandler = (request, response, next) => {
  response.set({
    'Access-Control-Allow-Origin': '*',
    'Access-Control-Allow-Methods': 'GET,PUT,POST,DELETE,OPTIONS',
    'Access-Control-Allow-Headers': 'Content-Type, Authorization, x-api-key',
  });
  if (request.method === 'OPTIONS') response.sendStatus(200);
  else next();
};

const requireKey =
  (apiKey: string): RequestHandler =>
  (request, response, next) => {
    if (request.headers['x-api-key'] === apiKey) next();
    else response.status(401).json({ error: 'Invalid or missing API key' });
  };

const answerUnexpected: ErrorRequestHandler = (error, _request, response, _next) => {
  console.error('[LocalServer] Request failed:', error.message);
  response.status(500).json({ success: false, error: 'Internal server error' });
};

/** Runs one route over the fields of its body. */
function reply(
  run: (fields: Fields) => Reply | Promise<Reply>,
  from: 'body' | 'query' = 'body',
): RequestHandler {
  return async (request, response) => {
    try {
      const fields = request[from];
      const { httpStatus = 200, ...body } = await run(isRecord(fields) ? fields : {});
      response.status(httpStatus).json(body);
    } catch (error) {
      console.error(`[LocalServer] ${request.path} failed:`, error);
      response.status(500).json({ success: false, error: (error as Error).message });
    }
  };
}

function addDiscovery(app: Express, { apiKey, getPort, clients, now }: Needs): void {
  app.get(
    '/health',
    reply(() => ({ status: 'healthy', timestamp: now(), connectedClients: clients.connectedClients.size })),
  );
  app.get('/info', (request, response) => {
    const { origin } = request.headers;
    if (origin !== undefined && !EXTENSION_ORIGIN.test(origin)) {
      response.status(403).json({ success: false, error: 'Only browser extensions may connect' });
      return;
    }
    response.json({
      name: 'Workmosaic Desktop Server',
      version: '1.0.0',
      apiKey,
      port: getPort(),
      endpoints: { settings: '/api/settings', health: '/health' },
    });
  });
}

function addSettings(app: Express, needs: Needs): void {
  const { settingsManager, exchange, commands, now } = needs;
  app.get(
    '/api/settings',
    reply(() => ({ success: true, data: settingsManager.getAllSettings(), timestamp: now() })),
  );
  app.post(
    '/api/handshake',
    reply((fields) => exchange.handshakeRest(fields, needs.tellConnected)),
  );
  app.post(
    '/api/settings/update',
    reply(async (fields) => {
      const answer = await commands.updateSettings(fields.updates, contextOf(fields));
      return answer.success ? { ...answer, settingsVersion: exchange.settingsVersion } : answer;
    }),
  );
  app.get(
    '/api/poll',
    reply((query) => exchange.poll(query) ?? { httpStatus: 410, success: false, rehandshake: true }, 'query'),
  );
  app.post(
    '/api/disconnect',
    reply(({ clientId }) => {
      if (typeof clientId === 'string') needs.removeClient(clientId);
      return { success: true };
    }),
  );
}

function addCommands(app: Express, { commands, claims, getAccount }: Needs): void {
  const routes: Record<string, (fields: Fields) => Reply | Promise<Reply>> = {
    'command/block-fired': (fields) => commands.fireBlock(fields, contextOf(fields), 'http'),
    'command/use-unblock': (fields) => commands.useUnblock(contextOf(fields)),
    // Older extensions still send it.
    'command/block-break': () => ({ success: true }),
    'activity-entry': (fields) => commands.reportActivity(fields),
    'activity-delta': (fields) => commands.reportTypedLines(fields),
    'open-settings': () => commands.openSettings(),
    'open-bug-report': () => commands.openBugReport(),
    'focus-app': () => commands.focusApp(),
    'window-claim': ({ action, claimId, reason }) => {
      if (action === 'claimed') claims.handleWindowClaimed(claimId);
      else claims.handleWindowClaimSkip(claimId, reason);
      return { success: true };
    },
    'auth-session': async ({ session }) => {
      const offered = offeredSession(session);
      if (!offered) return { httpStatus: 400, success: false, error: 'Missing session data' };
      await getAccount()?.adoptExternalSession(offered);
      return { success: true };
    },
  };
  for (const [path, run] of Object.entries(routes)) app.post(`/api/${path}`, reply(run));
}

const contextOf = ({ clientId }: Fields) => ({
  originIsSafari: true,
  originClientId: typeof clientId === 'string' ? clientId : null,
});

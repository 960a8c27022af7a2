import { randomBytes } from 'node:crypto';
import { chmodSync, existsSync, mkdirSync, renameSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { LOCAL_BACKEND_ANON_KEY, LOCAL_BACKEND_PORT, LOOPBACK_HOSTS } from '@workmosaic/shared';
import Database from 'better-sqlite3';
import express, { type NextFunction, type Request, type Response } from 'express';
import { type Backend, type Caller, checked, type EndpointModule, Refusal } from './backend.ts';
import { serveBucket } from './buckets.ts';
import { endpointModules } from './endpoints/index.ts';
import { createMailbox } from './mailbox.ts';
import { serveTable, type TableAnswer } from './tables.ts';
import { readAccessToken, signAccessToken } from './tokens.ts';

export interface BackendOptions {
  /** 0 takes any free port. */
  port?: number;
  dataFolder: string;
  /** The clock that tokens and rows are stamped with. */
  now?: () => number;
  /** How long an access token lives; an hour by default. */
  accessTokenSec?: () => number;
  modules?: EndpointModule[];
}

export interface RunningBackend {
  url: string;
  anonKey: string;
  stop: () => Promise<void>;
}

/** Starts the hosted service's stand-in on loopback: one process, one port, one SQLite file. */
export async function startBackend({
  port = LOCAL_BACKEND_PORT,
  dataFolder,
  now = Date.now,
  accessTokenSec = () => 3600,
  modules = endpointModules,
}: BackendOptions): Promise<RunningBackend> {
  const db = openDatabase(dataFolder);
  const http = express();
  const server = createServer(http);
  // Clients close idle connections themselves. If the server did, a request that is just being sent could fail.
  server.keepAliveTimeout = 0;
  const url = () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const secret = tokenSecret(db);

  const findCaller = (request: Request): Caller | null => {
    const token = /^Bearer (.+)$/i.exec(request.headers.authorization ?? '')?.[1];
    if (!token || token === LOCAL_BACKEND_ANON_KEY) return null;
    const caller = readAccessToken(token, secret, now());
    if (!caller) throw badToken(request.path);
    return caller;
  };
  const callerOf = (request: Request): Caller => {
    const caller = findCaller(request);
    if (!caller) throw new Refusal(401, { code: 401, message: 'Missing authorization header' });
    return caller;
  };

  http.disable('x-powered-by');
  http.use(onlyLoopbackNames, allowPages, express.json({ limit: '50mb' }));

  const backend: Backend = {
    db,
    url,
    now,
    accessTokenSec,
    http,
    callerOf,
    signAccessToken: (claims) => signAccessToken(claims, secret),
    ...createMailbox(http, db, now),
    edgeFunction(name, schema, answer) {
      http.post(`/functions/v1/${name}`, async (request, response) => {
        response.json((await answer(callerOf(request), checked(schema, request.body))) ?? {});
      });
    },
    openFunction(name, schema, answer) {
      http.post(`/functions/v1/${name}`, async (request, response) => {
        if (request.get('apikey') !== LOCAL_BACKEND_ANON_KEY) throw new Refusal(401, 'Invalid API key');
        response.json((await answer(checked(schema, request.body))) ?? {});
      });
    },
    procedure(name, schema, answer) {
      http.post(`/rest/v1/rpc/${name}`, (request, response) => {
        response.json(db.transaction(answer)(callerOf(request), checked(schema, request.body)) ?? null);
      });
    },
    bucket: (name, rules) => serveBucket(backend, name, rules),
    table(name, rules) {
      const serve = serveTable(db, name, rules);
      http.all(`/rest/v1/${name}`, (request, response) => {
        sendRows(request, response, serve(request, findCaller(request)));
      });
    },
  };
  for (const addEndpoints of modules) addEndpoints(backend);
  http.use(
    (_request, response) => void response.status(404).json({ error: 'Not found', message: 'Not found' }),
  );
  http.use(answerFailure);

  await new Promise<void>((listening, failed) => {
    server.once('error', failed);
    server.listen(port, '127.0.0.1', listening);
  }).catch((error) => {
    db.close();
    throw error;
  });

  return {
    url: url(),
    anonKey: LOCAL_BACKEND_ANON_KEY,
    stop: () =>
      new Promise((stopped) => {
        server.close(() => {
          db.close();
          stopped();
        });
        server.closeAllConnections();
      }),
  };
}

/** Each part of the hosted service has its own words for a token that expired or is no token. */
function badToken(path: string): Refusal {
  if (path.startsWith('/auth/')) {
    const msg =
      'invalid JWT: unable to parse or verify signature, token has invalid claims: token is expired';
    return new Refusal(403, { code: 403, error_code: 'bad_jwt', msg });
  }
  if (path.startsWith('/functions/')) return new Refusal(401, { code: 401, message: 'Invalid JWT' });
  return new Refusal(401, { code: 'PGRST303', details: null, hint: null, message: 'JWT expired' });
}

function openDatabase(folder: string): Database.Database {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const path = join(folder, 'backend.sqlite');
  const db = openIfSound(path);
  if (db) return db;
  const aside = `${path}.damaged-${Date.now()}`;
  for (const ending of ['', '-wal', '-shm']) {
    if (existsSync(path + ending)) renameSync(path + ending, aside + ending);
  }
  console.error(
    `The local backend's file is damaged. It is kept as ${aside}; a new one begins, so sign up again.`,
  );
  return openIfSound(path)!;
}

function openIfSound(path: string): Database.Database | null {
  const db = new Database(path);
  try {
    chmodSync(path, 0o600);
    db.pragma('journal_mode = WAL');
    db.pragma('foreign_keys = ON');
    if (db.pragma('quick_check(1)', { simple: true }) === 'ok') return db;
  } catch (error) {
    if (!/^SQLITE_(CORRUPT|NOTADB)/.test((error as { code?: string }).code ?? '')) throw error;
  }
  db.close();
  return null;
}

/** The key that signs access tokens. It is kept in the database, so that sessions survive a restart. */
function tokenSecret(db: Database.Database): string {
  db.exec('CREATE TABLE IF NOT EXISTS backend_secrets (name TEXT PRIMARY KEY, value TEXT NOT NULL)');
  db.prepare('INSERT OR IGNORE INTO backend_secrets VALUES (?, ?)').run(
    'tokens',
    randomBytes(32).toString('hex'),
  );
  return (db.prepare('SELECT value FROM backend_secrets WHERE name = ?').get('tokens') as { value: string })
    .value;
}

/** Refuses other host names: a web page can point its own domain at this machine, and would then read the mails. */
function onlyLoopbackNames(request: Request, _response: Response, next: NextFunction): void {
  const name = (request.headers.host ?? '').replace(/:\d+$/, '');
  if (!LOOPBACK_HOSTS.includes(name)) throw new Refusal(421, 'Not a name of this machine');
  next();
}

/** Web pages of any origin may call the API, as with the hosted service, but not send the backend's own forms. */
function allowPages(request: Request, response: Response, next: NextFunction): void {
  if (/^\/(auth|rest|functions|storage)\/v1\/(?!authorize)/i.test(request.path)) {
    response.set({
      'Access-Control-Allow-Origin': '*',
      'Access-Control-Allow-Headers': request.headers['access-control-request-headers'] ?? '*',
      'Access-Control-Allow-Methods': 'GET, HEAD, POST, PUT, PATCH, DELETE',
    });
    if (request.method === 'OPTIONS') return void response.status(204).end();
  } else if (request.method === 'POST' && isFromAnotherSite(request)) {
    throw new Refusal(403, 'Only the pages of this backend may send its forms');
  }
  next();
}

function isFromAnotherSite(request: Request): boolean {
  const site = request.get('sec-fetch-site');
  if (site) return site !== 'same-origin';
  return ![undefined, `http://${request.headers.host}`].includes(request.get('origin'));
}

/** Sends rows as the data client asked for them: as a list, as the single one, or not at all. */
function sendRows(request: Request, response: Response, { status, rows, range }: TableAnswer): void {
  if (range) response.set('Content-Range', range);
  if (rows === null) {
    response.status(status === 200 ? 204 : status).end();
  } else if (!String(request.headers.accept).includes('vnd.pgrst.object')) {
    response.status(status).json(rows);
  } else if (rows.length === 1) {
    response.status(status).json(rows[0]);
  } else {
    response.status(406).json({
      code: 'PGRST116',
      details: `The result contains ${rows.length} rows`,
      message: 'Cannot coerce the result to a single JSON object',
    });
  }
}

function answerFailure(error: Error, _request: Request, response: Response, _next: NextFunction): void {
  if (error instanceof Refusal) return void response.status(error.status).json(error.body);
  const status = (error as { status?: number }).status ?? 500;
  if (status >= 500) console.error('[BACKEND]', error);
  response.status(status).json({ error: error.message, message: error.message });
}

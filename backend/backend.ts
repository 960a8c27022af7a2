import type Database from 'better-sqlite3';
import type { Express, Request } from 'express';
import type { AccessClaims } from './tokens.ts';

/** The person a request was made for, read from its bearer token. */
export interface Caller {
  id: string;
  email: string;
  sessionId: string;
}

/** Throw it to refuse a request: `body` is the answer, as the hosted service would word it. */
export class Refusal extends Error {
  readonly status: number;
  readonly body: object;

  constructor(status: number, body: object | string) {
    super(typeof body === 'string' ? body : JSON.stringify(body));
    this.status = status;
    this.body = typeof body === 'string' ? { error: body } : body;
  }
}

export interface TableRules {
  /** The column that names the row's person; a signed-in person sees and changes only rows of their own. */
  owner?: string;
  /** Rows that anybody may read, signed in or not, as an SQL condition; none without it. */
  publicRows?: string;
  /** Columns that hold JSON text in SQLite and cross as values. */
  json?: string[];
  /** Columns that hold 0 or 1 in SQLite and cross as true or false. */
  booleans?: string[];
  /** Changes through the data client; all by default. */
  allow?: ('insert' | 'update' | 'delete')[];
}

/** What an endpoint module adds itself to. One is called once, when the backend starts. */
export interface Backend {
  /** The one SQLite file of the backend. Create your tables with `CREATE TABLE IF NOT EXISTS`. */
  readonly db: Database.Database;
  /** The address that requests reach, known once the backend listens. */
  readonly url: () => string;
  readonly now: () => number;
  /** Everything that is neither function, procedure nor table: Express routes. */
  readonly http: Express;
  /** `POST /functions/v1/<name>` for a signed-in person; the answer is sent as JSON. */
  edgeFunction(name: string, answer: (caller: Caller, body: Body, request: Request) => unknown): void;
  /** `POST /rest/v1/rpc/<name>` for a signed-in person, the data client's `rpc`. */
  procedure(name: string, answer: (caller: Caller, args: Body) => unknown): void;
  /** `/rest/v1/<name>`, the data client's `from`, over the SQLite table of the same name. */
  table(name: string, rules: TableRules): void;
  /** The signed-in person behind a request, or a refusal with status 401. */
  callerOf(request: Request): Caller;
  signAccessToken(claims: AccessClaims): string;
  /** Puts a mail on the page `/mails`; nothing is ever sent. */
  mail(mail: { to: string; subject: string; text: string }): void;
}

// biome-ignore lint/suspicious/noExplicitAny: a request's JSON, checked by the endpoint that reads it
export type Body = Record<string, any>;

export type EndpointModule = (backend: Backend) => void;

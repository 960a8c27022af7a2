import type Database from 'better-sqlite3';
import type { Express, Request } from 'express';
import type { ZodType } from 'zod';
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

/** The value, if it fits the schema. Otherwise throws a refusal that names the first fault. */
export function checked<Value>(schema: ZodType<Value>, given: unknown): Value {
  const { success, data, error } = schema.safeParse(given ?? {});
  if (success) return data;
  const [{ path, message: fault }] = error.issues;
  const message = `${path.join('.') || 'body'}: ${fault}`;
  // The clients of procedures, functions and accounts each read the message from a different field.
  throw new Refusal(400, { code: '22023', message, error: message, msg: message });
}

export interface BucketRules {
  /** Anybody may fetch its objects by their public address. */
  isPublic: boolean;
  maxBytes: number;
  /** The content types that may be uploaded. */
  types: readonly string[];
  /** Whether the person may upload, list and remove the object at this path. */
  mayManage(caller: Caller, path: string): boolean;
}

export interface TableRules {
  /** The column that names the row's person; a signed-in person sees and changes only rows of their own. */
  owner?: string;
  /** An SQL condition for the rows that anybody may read, signed in or not. Without it there are none. */
  publicRows?: string;
  /** Columns that hold JSON text in SQLite and are sent and received as values. */
  json?: string[];
  /** Columns that hold 0 or 1 in SQLite and are sent and received as true or false. */
  booleans?: string[];
  /** The changes that the data client may make. All by default. */
  allow?: ('insert' | 'update' | 'delete')[];
}

/** What an endpoint module gets to add its endpoints with. Each module is called once, when the backend starts. */
export interface Backend {
  /** The one SQLite file of the backend. Create your tables with `CREATE TABLE IF NOT EXISTS`. */
  readonly db: Database.Database;
  /** The address that requests reach, known once the backend listens. */
  readonly url: () => string;
  readonly now: () => number;
  /** How long an access token lives. */
  readonly accessTokenSec: () => number;
  /** For Express routes, where none of the kinds below fits. They check their input with `checked`. */
  readonly http: Express;
  /** `POST /functions/v1/<name>` for a signed-in person; the answer is sent as JSON. */
  edgeFunction<Given>(
    name: string,
    schema: ZodType<Given>,
    answer: (caller: Caller, body: Given) => unknown,
  ): void;
  /** `POST /functions/v1/<name>` for anybody who has the program's public key, signed in or not. */
  openFunction<Given>(name: string, schema: ZodType<Given>, answer: (body: Given) => unknown): void;
  /**
   * `POST /rest/v1/rpc/<name>` for a signed-in person, the data client's `rpc`. It runs in one transaction, so it
   * can't wait for anything, and one that throws leaves neither rows nor mails.
   */
  procedure<Given>(
    name: string,
    schema: ZodType<Given>,
    answer: (caller: Caller, args: Given) => unknown,
  ): void;
  /** `/storage/v1/object/<name>`, the data client's `storage.from`: upload, list, remove and public addresses. */
  bucket(name: string, rules: BucketRules): void;
  /** `/rest/v1/<name>`, the data client's `from`, over the SQLite table of the same name. */
  table(name: string, rules: TableRules): void;
  /** The signed-in person behind a request, or a refusal with status 401. */
  callerOf(request: Request): Caller;
  signAccessToken(claims: AccessClaims): string;
  /** Puts a mail on the page `/mails`; nothing is ever sent. `html` replaces the text there unchanged, so escape it. */
  mail(mail: { to: string; subject: string; text: string; html?: string; sentAt?: number }): void;
  /** Calls `sendDue` whenever the mails are read, to add those that are due by then: the backend has no timers. */
  beforeMailsAreRead(sendDue: () => void): void;
}

// biome-ignore lint/suspicious/noExplicitAny: JSON whose form only its reader knows
export type Body = Record<string, any>;

export type EndpointModule = (backend: Backend) => void;

import type { InfJsonlLogger } from '../../stats/index.ts';
import type { Timers } from '../../utils/timers.ts';
import type { Span } from '../engine/span.ts';
import { CODING_AGENT_CONFIG, type Connector, type ConnectorContext } from './connector.ts';
import { surfaceTextOf } from './digest.ts';
import { modifiedAt } from './files.ts';
import { resolveConnectors } from './registry.ts';
import { SessionLedger } from './sessionLedger.ts';
import { type BoundPrompt, isLive, isTranscript, type Source, SpanReader } from './spanReader.ts';
import { type OpenDatabase, openDbBriefly } from './sqliteReader.ts';
import { isWslPath, type WslTranscripts } from './wslTranscripts.ts';

const TOLERANCE_MS = CODING_AGENT_CONFIG.BOUNDARY_TOLERANCE_SEC * 1000;

export type CodingSpan = Pick<
  Span,
  | 'span_id'
  | 'user_id'
  | 'surface_type'
  | 'app'
  | 'first_opened_at'
  | 'last_active_at'
  | 'surface_text'
  | 'agent_session_key'
>;

export interface CodingBinderOptions {
  context: ConnectorContext;
  /** Asked at every use. */
  consentGranted(): boolean;
  /** A span stays open when its application is excluded or its person signs out. */
  isTracked(span: CodingSpan): boolean;
  /** What was asked before this instant, somebody else asked. */
  turnBegan(): number;
  /** Whether the person signed in now let the program look for all of this time, in epoch milliseconds. */
  wasTracked(fromMs: number, toMs: number): boolean;
  logger: Pick<InfJsonlLogger, 'log'>;
  userDataDir: string;
  timers: Timers;
  wsl: WslTranscripts;
  resolveConnectorsFn?(appName: string, platform: string): Connector[];
  sqliteOpen?: OpenDatabase;
}

/** The conversation that goes on in an application, also between its prompts. */
interface LiveSession {
  key: string | null;
  source: Source;
  lastActivityAt: number;
}

interface OpenSpan {
  id: string;
  reader?: SpanReader;
  /** The events that are logged once for a span. */
  logged: Set<string>;
}

/**
 * Tells of a span in an editor or terminal what the person asked of the coding agents there, and in which
 * conversation. It writes `surface_text` and `agent_session_key`, and nothing else of a span.
 */
export class CodingBinder {
  private readonly options: CodingBinderOptions;
  private readonly ledger: SessionLedger;
  /** By application. */
  private readonly sessions = new Map<string, LiveSession>();
  private open: OpenSpan | null = null;
  private hadConsent: boolean;
  private turnBegan = 0;

  constructor(options: CodingBinderOptions) {
    this.options = options;
    this.hadConsent = options.consentGranted();
    this.ledger = new SessionLedger(options);
  }

  decorate(span: CodingSpan, now: number): void {
    if (span.surface_type !== 'app' || !span.span_id) return;
    const hasConsent = this.checkConsent();
    if (this.open?.id !== span.span_id) this.open = { id: span.span_id, logged: new Set() };
    const { open } = this;
    const { context, resolveConnectorsFn = resolveConnectors } = this.options;
    const connectors = resolveConnectorsFn(span.app, context.platform);
    if (connectors.length === 0 || !hasConsent) {
      const evt = connectors.length === 0 ? 'binder_no_host' : 'binder_consent_denied';
      if (!open.logged.has(evt)) this.log(evt, span);
      open.logged.add(evt);
      return;
    }
    if (!this.options.isTracked(span)) return;

    this.forgetPreviousPerson();
    open.reader ??= this.createReader(span, connectors);
    const from = span.first_opened_at - TOLERANCE_MS;
    const prompts = open.reader.prompts({ from, to: span.last_active_at + TOLERANCE_MS }, now);
    if (prompts.length > 0) {
      this.bind(span, prompts, connectors, now);
      return;
    }
    const session = this.liveSession(span.app, now);
    if (session) this.fill(span, session);
    else this.establish(span, open.reader, now);
  }

  /** Whether the person consents. When they have just ceased to, all that was read of them is forgotten. */
  checkConsent(): boolean {
    const hasConsent = this.options.consentGranted();
    if (this.hadConsent && !hasConsent) {
      this.open = null;
      this.sessions.clear();
      this.ledger.flush();
    }
    this.hadConsent = hasConsent;
    return hasConsent;
  }

  flushSessionLedger(): void {
    this.checkConsent();
    this.ledger.flush();
  }

  private forgetPreviousPerson(): void {
    const turnBegan = this.options.turnBegan();
    if (turnBegan === this.turnBegan) return;
    this.turnBegan = turnBegan;
    this.sessions.clear();
    this.ledger.forgetBefore(turnBegan);
  }

  private createReader(span: CodingSpan, connectors: Connector[]): SpanReader {
    const { context, wsl, wasTracked, sqliteOpen = openDbBriefly } = this.options;
    const onSqliteError = (failure: object) => this.log('binder_sqlite_error', span, failure);
    return new SpanReader({ connectors, context, wsl, wasTracked, sqliteOpen, onSqliteError });
  }

  /** Puts the prompts on the span. Done on every tick, because a change of the window's title overwrites the text. */
  private bind(
    span: CodingSpan,
    prompts: readonly BoundPrompt[],
    connectors: Connector[],
    now: number,
  ): void {
    const { session_key, source } = prompts[prompts.length - 1];
    const text = surfaceTextOf(prompts);
    stamp(span, session_key, text);
    if (text === '') return;
    this.sessions.set(span.app, { key: session_key || null, source, lastActivityAt: now });
    // Later spans of this conversation must not be told what was asked in the one before it.
    const own = prompts.filter((prompt) => prompt.session_key === session_key);
    this.ledger.record(source.file, own.length === prompts.length ? text : surfaceTextOf(own), now);
    const agents = connectors.map(({ slug }) => slug);
    this.log('binder_bind', span, { agents, n_prompts: prompts.length, chars: text.length });
  }

  /** An agent at work keeps its session live by writing. A database is written whenever its editor runs. */
  private liveSession(app: string, now: number): LiveSession | null {
    const session = this.sessions.get(app);
    if (!session) return null;
    const { connector, file } = session.source;
    if (isTranscript(session.source) && (!isWslPath(file) || this.options.wsl.has(file, now))) {
      session.lastActivityAt = Math.max(session.lastActivityAt, modifiedAt(connector, file) ?? 0);
    }
    return isLive(session.lastActivityAt, now) ? session : null;
  }

  private fill(span: CodingSpan, { key, source }: LiveSession): void {
    const text = this.ledger.lookUp(source.file);
    stamp(span, key, text);
    this.log('binder_sticky_fill', span, { session: key, chars: text.length });
  }

  private establish(span: CodingSpan, reader: SpanReader, now: number): void {
    const busy = reader.findBusyTranscript(now);
    if (!busy) return;
    const { source, lastPrompt, isWithheld } = busy;
    const { file } = source;
    const reread = surfaceTextOf(lastPrompt ? [lastPrompt] : []);
    this.ledger.record(file, reread, lastPrompt?.ts ?? now);
    const text = this.ledger.lookUp(file);
    if (isWithheld && text === '') return;
    this.sessions.set(span.app, { key: file, source, lastActivityAt: source.mtimeMs });
    stamp(span, file, text);
    const src = reread ? 'backread' : text ? 'ledger' : 'none';
    this.log('binder_mtime_establish', span, { session: file, chars: text.length, src });
  }

  private log(evt: string, { app }: CodingSpan, fields?: object): void {
    this.options.logger.log({ evt, app, ...fields });
  }
}

/** Writes what is known on the span, and leaves the rest of it as it is. */
function stamp(span: CodingSpan, sessionKey: string | null | undefined, text: string): void {
  if (sessionKey) span.agent_session_key = sessionKey;
  if (text) span.surface_text = text;
}

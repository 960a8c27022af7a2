import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '@workmosaic/shared';
import { JsonlFollower, LineWriter } from '../storage/index.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import { JSONL_READ_CAP_BYTES, type JsonlRecord, readTailEventsAsync } from '../utils/jsonlTail.ts';

/** One visit of a page or an application window, counted only while the person was there. */
export interface Span {
  span_id: string;
  user_id: string;
  /** Always null in the ledger, which is written before the span belongs to a task. */
  session_id: string | null;
  /** The person's local day when the visit began. */
  local_date: string;
  surface_type: 'web' | 'app';
  surface_identity: string;
  app: string;
  tab_id: number | string | null;
  processId?: number | null;
  surface_title: string | null;
  surface_text: string | null;
  first_opened_at: number;
  last_active_at: number;
  active_seconds: number;
  /** The part of `active_seconds` that media playback accounts for. */
  media_active_seconds?: number;
  promoted: boolean;
  classifier_label?: string;
  call_key?: string;
  /** Absent means that it could not be judged, which is not the same as false. */
  coding?: boolean;
  agent_session_key?: string;
  convo_title?: string | null;
}

/** Ties a span to the task session it was given to. */
export interface Attribution {
  span_id: string;
  session_id: string;
}

const FIRST_LOOK_BYTES = JSONL_READ_CAP_BYTES / 64;

/**
 * What the person did, visit by visit: two files that only grow, shared by every account on the device. Nothing
 * here throws into its caller.
 */
export class SpanStore {
  readonly filePath: string;
  readonly attrFilePath: string;
  #spans: Span[] = [];
  /** Still on their way into the file, where a full disk can hold them up for hours. */
  readonly #unwritten = new Map<string, Span>();
  #sessions = new Map<string, string>();
  #spansToday = 0;
  #attributionsToday = 0;
  readonly #spanWriter: LineWriter;
  readonly #attributionWriter: LineWriter;
  readonly #spanFile: JsonlFollower;
  readonly #attributionFile: JsonlFollower;

  constructor({
    userDataDir = process.cwd(),
    fileName = 'task-spans.jsonl',
  }: { userDataDir?: string; fileName?: string } = {}) {
    const folder = join(userDataDir, 'logs');
    this.filePath = join(folder, fileName);
    this.attrFilePath = join(folder, 'task-attributions.jsonl');
    try {
      mkdirSync(folder, { recursive: true });
    } catch (error) {
      console.warn('[SpanStore] mkdir failed:', messageOf(error));
    }
    this.#spanWriter = new LineWriter(this.filePath, (error) => reportLoss('span', 'append failed:', error));
    this.#attributionWriter = new LineWriter(this.attrFilePath, (error) =>
      reportLoss('attribution', 'attribution append failed:', error),
    );
    this.#spanFile = new JsonlFollower(this.filePath, {
      onRecord: (record) => {
        this.#spans.push(record as Span);
        this.#unwritten.delete((record as Span).span_id);
      },
      onReset: () => {
        this.#spans = [];
      },
    });
    this.#attributionFile = new JsonlFollower(this.attrFilePath, {
      onRecord: (record) => this.#noteAttribution(record),
      onReset: () => {
        this.#sessions = new Map();
      },
    });
  }

  #noteAttribution(record: Partial<Attribution>): void {
    if (record.span_id && record.session_id) {
      this.#sessions.set(String(record.span_id), String(record.session_id));
    }
  }

  /** Adds a closed span. Resolves once it is in the file or has to wait for the disk. */
  append(span: Span): Promise<void> {
    let line: string;
    try {
      line = `${JSON.stringify(span)}\n`;
    } catch (error) {
      reportLoss('span', 'serialize failed:', error);
      return Promise.resolve();
    }
    this.#unwritten.set(span.span_id, { ...span });
    return this.#spanWriter.append(line, () => {
      this.#spansToday += 1;
      this.#unwritten.delete(span.span_id);
    });
  }

  /** Appended, and not in the file yet. */
  unwritten(): Span[] {
    return [...this.#unwritten.values()];
  }

  /** Ties spans to their task sessions; a later line for a span replaces an earlier one. */
  appendAttributions(pairs: readonly Attribution[]): Promise<void> {
    const complete = Array.isArray(pairs) ? pairs.filter((pair) => pair?.span_id && pair.session_id) : [];
    if (complete.length === 0) return Promise.resolve();
    let lines: string;
    try {
      lines = complete
        .map(({ span_id, session_id }) => {
          const record = { span_id: String(span_id), session_id: String(session_id), ts: Date.now() };
          return `${JSON.stringify(record)}\n`;
        })
        .join('');
    } catch (error) {
      reportLoss('attribution', 'attribution serialize failed:', error);
      return Promise.resolve();
    }
    return this.#attributionWriter.append(lines, () => {
      this.#attributionsToday += complete.length;
    });
  }

  /** Tries again what a full disk did not take. */
  retryWrites(): void {
    this.#spanWriter.retry();
    this.#attributionWriter.retry();
  }

  /** Every span of every account, in the order in which they closed. Shared: read it, never change it. */
  readAll(): readonly Span[] {
    try {
      this.#spanFile.catchUp();
    } catch (error) {
      // What was read before still holds; only the newest lines are missing.
      console.warn('[SpanStore] read failed:', messageOf(error));
    }
    return this.#unwritten.size === 0 ? this.#spans : [...this.#spans, ...this.unwritten()];
  }

  /** The task session of each span, by span id. Shared like `readAll`. */
  readAttributions(): ReadonlyMap<string, string> {
    try {
      this.#attributionFile.catchUp();
    } catch (error) {
      console.warn('[SpanStore] attribution read failed:', messageOf(error));
    }
    return this.#sessions;
  }

  /** Reads both files ahead without blocking the process, so that the next reads cost nothing. */
  async warm(): Promise<void> {
    const warnOf = (error: unknown) => console.warn('[SpanStore] async read failed:', messageOf(error));
    await Promise.all([this.#spanFile.warm().catch(warnOf), this.#attributionFile.warm().catch(warnOf)]);
  }

  /** The spans that overlap a stretch of time, those that straddle its ends included. */
  spansInWindow({
    fromMs,
    toMs,
    userId,
  }: {
    fromMs?: number;
    toMs?: number;
    userId?: string | null;
  }): Span[] {
    const from = Number.isFinite(fromMs) ? fromMs! : 0;
    const to = Number.isFinite(toMs) ? toMs! : 2 ** 53 - 1;
    return this.readAll().filter(
      (span) =>
        (!userId || span.user_id === userId) &&
        (span.last_active_at ?? 0) >= from &&
        (span.first_opened_at ?? 0) <= to,
    );
  }

  recentSpans(now: number, windowMs: number): Span[] {
    const since = now - windowMs;
    return this.readAll().filter((span) => (span.last_active_at ?? span.first_opened_at ?? 0) >= since);
  }

  /** Counts today's lines from the ends of the files, never by parsing a whole ledger. */
  async seedDiagCounters({
    todayLocalDate,
    dayStartMs = new Date().setHours(0, 0, 0, 0),
  }: {
    todayLocalDate: string;
    dayStartMs?: number;
  }): Promise<void> {
    this.#spansToday = await countAtEnd(this.filePath, ({ local_date }) => local_date === todayLocalDate);
    this.#attributionsToday = await countAtEnd(
      this.attrFilePath,
      ({ ts }) => typeof ts === 'number' && ts >= dayStartMs,
    );
  }

  resetDiagCounters(): void {
    this.#spansToday = 0;
    this.#attributionsToday = 0;
  }

  diagCounters(): { spansToday: number; attributionsToday: number } {
    return { spansToday: this.#spansToday, attributionsToday: this.#attributionsToday };
  }
}

function reportLoss(kind: 'span' | 'attribution', what: string, error: unknown): void {
  console.warn(`[SpanStore] ${what}`, messageOf(error));
  logAppError('span_ledger_write_failed', { kind, message: messageOf(error) });
}

/** Records of today stand at the end of a file: reads back only as far as they reach, to hold nothing up. */
async function countAtEnd(filePath: string, isOfToday: (record: JsonlRecord) => boolean): Promise<number> {
  for (let capBytes = FIRST_LOOK_BYTES; ; capBytes *= 4) {
    const { events } = await readTailEventsAsync(filePath, { capBytes });
    const count = events.filter((event) => event && isOfToday(event)).length;
    if (count < events.length || capBytes >= JSONL_READ_CAP_BYTES) return count;
  }
}

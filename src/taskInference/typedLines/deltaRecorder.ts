import { join } from 'node:path';
import { cutText, messageOf } from '@workmosaic/shared';
import { LineWriter } from '../../storage/index.ts';
import { authorOf } from '../appText/extractResult.ts';
import { putNewest } from '../putNewest.ts';
import { scrubLines, withoutMiddle } from '../textScrub.ts';
import type { DeltaRow, ReadCause, ReadLine } from './deltaRow.ts';
import { type Baseline, type Delta, diffView } from './viewDiff.ts';

export const DELTAS_FILE = 'task-deltas.jsonl';
export const LINE_MAX_CHARS = 2000;
export const BASELINES_MAX = 64;

/** Rows per surface and minute, so that a runaway page or view can't flood the ledger. */
const ROWS_PER_MIN = { delta: 40, click: 20, confirm: 20 };
type LimitedKind = keyof typeof ROWS_PER_MIN;
/** Far more surfaces than anybody is on within one minute. */
const BUDGETS_MAX = 256;

export interface NativeRowSurface {
  user_id: string;
  surface_identity: string;
  app: string | null;
}

export interface WebRowSurface extends NativeRowSurface {
  tab_id: number | null;
}

/** A typed line, a click or an announcement as an extension reports it: nothing in it is checked yet. */
export type ReportedRow = Readonly<Record<string, unknown>>;

export interface DeltaRecorderOptions {
  userDataDir: string;
  now: () => number;
  localDate: () => string;
  /** Takes the secrets out of a text. */
  clean: (text: string) => string;
  /** Hears of each row before it is written. */
  onRow: (row: DeltaRow) => void;
}

/**
 * Writes the typed-line ledger: what changed in each window that was read, and what extensions saw on pages. It has
 * no consent of its own; whoever feeds it has. Nothing here throws, and no completion fails.
 */
export class DeltaRecorder {
  readonly filePath: string;
  readonly #options: DeltaRecorderOptions;
  readonly #writer: LineWriter;
  /** The least recently read view first. */
  readonly #baselines = new Map<string, Baseline>();
  readonly #budgets = new Map<string, Record<LimitedKind | 'minute', number>>();
  /** The last text of each page, which may name the value in the next. */
  readonly #pageTexts = new Map<string, string>();
  #lastWrite = Promise.resolve();

  constructor(options: DeltaRecorderOptions) {
    this.#options = options;
    this.filePath = join(options.userDataDir, 'logs', DELTAS_FILE);
    this.#writer = new LineWriter(this.filePath, (error) => warn('append', error));
  }

  /**
   * Takes a whole view and writes what is new in it. `key` names the application, `readIdentity` the view. Of a view
   * that is held back, only what is sure to have come since it was read before is written.
   */
  async recordNativeRead(
    surface: NativeRowSurface,
    key: string,
    lines: readonly ReadLine[],
    readIdentity: string | null = null,
    why: ReadCause | null = null,
    isHeldBack = false,
  ): Promise<void> {
    if (lines.length === 0) return;
    const numbers = lines.map((line) => line.seq);
    const seqs = numbers.every((seq): seq is number => Number.isInteger(seq)) ? numbers : null;
    const delta = this.#diff(key, readIdentity, lines, seqs);
    if (isHeldBack && !delta) return;
    // A read that a send started shows the sent line last, however unknown the rest is.
    const endsWithSentLine = why === 'sent' && Boolean(lines[lines.length - 1].author);
    const firstNew = lines.length - (delta ? delta.lines.length : Number(endsWithSentLine));
    const head = {
      ...this.#head(this.#options.now(), { ...surface, tab_id: null }, 'ax'),
      ...(readIdentity ? { read_identity: readIdentity } : {}),
      ...(why ? { why } : {}),
    };

    const texts = lines.map((line) => line.text);
    const leadOf = lines.some((line) => line.author) ? authorOf : undefined;
    const rows: DeltaRow[] = [];
    if (!delta && firstNew > 0) {
      const covered = scrubLines(texts, 0, firstNew, leadOf).map((text) => this.#tidy(text));
      rows.push({
        ...head,
        kind: 'snapshot',
        author: null,
        text: covered.join('\n'),
        ...(seqs ? { seq_span: [seqs[0], seqs[firstNew - 1]] } : {}),
      });
    }
    const replaced = new Set(delta?.replaced.map((text) => this.#tidy(text)));
    for (const [i, text] of scrubLines(texts, firstNew, texts.length, leadOf).entries()) {
      const line = lines[firstNew + i];
      if (replaced.has(this.#tidy(line.text))) continue;
      if (!this.#takeBudget(surface, head.ts, 'delta')) break;
      const author = this.#tidyOrNull(line.author);
      rows.push({
        ...head,
        kind: 'delta',
        author,
        text: this.#tidy(text),
        ...(seqs ? { seq: line.seq } : {}),
      });
    }
    await this.#append(rows);
  }

  async recordWebDelta(surface: WebRowSurface, { ts, author, text }: ReportedRow): Promise<void> {
    if (typeof text !== 'string' || !text) return;
    await this.#recordWeb(surface, ts, 'delta', () => {
      const before = this.#pageTexts.get(surface.surface_identity) ?? '';
      putNewest(this.#pageTexts, surface.surface_identity, text.slice(-LINE_MAX_CHARS), BASELINES_MAX);
      const leadOf = (line: string) =>
        typeof author === 'string' && line.startsWith(author) ? author : null;
      const [safe] = scrubLines([before, text], 1, 2, leadOf);
      return { author: this.#tidyOrNull(author), text: this.#tidy(safe) };
    });
  }

  async recordClick(surface: WebRowSurface, { ts, target, role }: ReportedRow): Promise<void> {
    await this.#recordWeb(surface, ts, 'click', () => ({
      author: 'user',
      target: this.#tidyOrNull(target),
      role: this.#tidyOrNull(role),
    }));
  }

  async recordConfirm(surface: WebRowSurface, { ts, text, click_ts }: ReportedRow): Promise<void> {
    if (typeof text !== 'string' || !text) return;
    await this.#recordWeb(surface, ts, 'confirm', () => ({
      author: null,
      text: this.#tidy(text),
      click_ts: isInstant(click_ts) ? click_ts : null,
    }));
  }

  /**
   * For when windows may not be read for a while. What is written in them meanwhile must not pass afterwards for
   * lines that were just typed, least of all for those of the next person.
   */
  forgetViews(): void {
    this.#baselines.clear();
  }

  /** Completes when everything recorded so far is written, or could not be: a last try for what had to wait. */
  async flush(): Promise<void> {
    await this.#lastWrite;
    await this.#writer.retry();
  }

  /** Tries again what a full disk did not take: hours can pass until the next line. */
  retryWrites(): Promise<void> {
    return this.#writer.retry();
  }

  #diff(
    key: string,
    readIdentity: string | null,
    lines: readonly ReadLine[],
    seqs: readonly number[] | null,
  ): Delta | null {
    const conversationKey = readIdentity ? `${key}\n${readIdentity}` : null;
    const { delta, baseline } = diffView(
      { texts: lines.map((line) => line.text), seqs, isTitled: readIdentity?.includes('#convo:') === true },
      conversationKey ? this.#baselines.get(conversationKey) : undefined,
      this.#baselines.get(key),
    );
    putNewest(this.#baselines, key, baseline, BASELINES_MAX);
    if (conversationKey) putNewest(this.#baselines, conversationKey, baseline, BASELINES_MAX);
    return delta;
  }

  /** `content` is asked only within the budget: a flood costs no cleaning. */
  async #recordWeb(
    surface: WebRowSurface,
    ts: unknown,
    kind: LimitedKind,
    content: () => Pick<DeltaRow, 'author' | 'text' | 'target' | 'role' | 'click_ts'>,
  ): Promise<void> {
    const at = isInstant(ts) ? ts : this.#options.now();
    if (!this.#takeBudget(surface, at, kind)) return;
    await this.#append([{ ...this.#head(at, surface, 'web'), kind, ...content() }]);
  }

  /** The order of the fields is the file's: readers search lines for a day before they parse them. */
  #head(ts: number, surface: WebRowSurface, read: DeltaRow['read']): Omit<DeltaRow, 'kind' | 'author'> {
    return {
      ts,
      local_date: this.#options.localDate(),
      user_id: surface.user_id,
      surface_identity: surface.surface_identity,
      surface_type: read === 'ax' ? 'app' : 'web',
      app: surface.app,
      tab_id: surface.tab_id,
      read,
    };
  }

  #takeBudget({ surface_identity }: NativeRowSurface, ts: number, kind: LimitedKind): boolean {
    const minute = Math.floor(ts / 60_000);
    let budget = this.#budgets.get(surface_identity);
    if (budget?.minute !== minute) {
      budget = { minute, delta: 0, click: 0, confirm: 0 };
      putNewest(this.#budgets, surface_identity, budget, BUDGETS_MAX);
    }
    if (budget[kind] >= ROWS_PER_MIN[kind]) return false;
    budget[kind] += 1;
    return true;
  }

  #tidy(text: string): string {
    return cutText(this.#options.clean(withoutMiddle(text)), LINE_MAX_CHARS);
  }

  #tidyOrNull(value: unknown): string | null {
    return typeof value === 'string' ? this.#tidy(value) : null;
  }

  async #append(rows: readonly DeltaRow[]): Promise<void> {
    if (rows.length === 0) return;
    for (const row of rows) {
      try {
        this.#options.onRow(row);
      } catch (error) {
        warn('onRow', error);
      }
    }
    this.#lastWrite = this.#writer.append(rows.map((row) => `${JSON.stringify(row)}\n`).join(''));
    await this.#lastWrite;
  }
}

function isInstant(value: unknown): value is number {
  return Number.isFinite(value);
}

function warn(step: string, error: unknown): void {
  console.warn(`[DeltaRecorder] ${step} failed:`, messageOf(error));
}

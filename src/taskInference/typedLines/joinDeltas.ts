import { setImmediate as nextTurn } from 'node:timers/promises';
import { groupBy, oneLine } from '@workmosaic/shared';
import { selfMatcher, stripPrefix } from './authorship.ts';
import { type DeltaRow, rowKey } from './deltaRow.ts';
import { eventTime, groupSpans, type TimedSpan } from './eventTime.ts';
import { gmailMatcher } from './webHosts.ts';

/** Gmail shows a sent message within this time of the click that sent it. */
export const GMAIL_SEND_MS = 5000;
/** A click this shortly before one of the person's lines says what they did with it. */
export const CLICK_VERB_MS = 10_000;
/** So many lines are joined in a few milliseconds. */
const LINES_PER_TURN = 1000;

interface Placed {
  /** When it happened. */
  t: number;
  /** Null for a web row that no span holds: the next span of its surface takes it along. */
  span_id: string | null;
  surface_identity: string | null;
}

export interface JoinedLine extends Placed {
  ts: number;
  /** The person wrote it. */
  you: boolean;
  text: string;
  /** The control that the person clicked just before, such as "send". */
  verb: string | null;
  /** A labeling call has carried it. */
  sent: boolean;
  key: string;
}

export interface JoinedSnapshot extends Placed {
  ts: number;
  app: string | null;
  text: string;
}

export interface JoinStats {
  rows: number;
  snapshots: number;
  deltas: number;
  you: number;
  clicks: number;
  verbs: number;
  gmail: number;
  /** Native rows that no span explains, and that were dropped. */
  unjoined_native: number;
}

export interface Join {
  deltas: JoinedLine[];
  snapshots: JoinedSnapshot[];
  stats: JoinStats;
}

/** What the join reads of a row. */
export type JoinRow = Pick<
  DeltaRow,
  'ts' | 'surface_identity' | 'app' | 'read' | 'read_identity' | 'kind' | 'author' | 'text' | 'target'
> & {
  /** For rows that are joined again and again: the join notes its line here, and later ones only place it anew. */
  memo?: { key: string; line: JoinedLine | null };
};
type TextRow = JoinRow & { text: string };
type ClickRow = JoinRow & { target: string };

interface JoinInputs {
  rows: readonly JoinRow[];
  spans: readonly TimedSpan[];
  selfNames?: readonly string[];
}

/** Places every line and snapshot on its span, and tells which lines the person wrote. Malformed rows are left out. */
export function joinDeltas({ rows, spans, selfNames = [] }: JoinInputs): Join {
  const { clicks, lines, views } = sortRows(rows);
  const { spansByApp, spansBySurface } = groupSpans(spans);
  const clicksBySurface = groupBy(clicks, (click) => click.surface_identity);
  const clickBefore = (row: JoinRow, withinMs: number) =>
    latestClick(clicksBySurface.get(row.surface_identity), row.ts, withinMs);
  const isSelf = selfMatcher(selfNames);
  const isGmail = gmailMatcher();
  const displayNames = selfNames.map((name) => name.trim()).filter(Boolean);
  // Gmail marks no author: a sent message appears under the person's name, right after their click.
  const isSentMail = (row: TextRow) =>
    row.read === 'web' &&
    isGmail(row.surface_identity) &&
    displayNames.some((name) => row.text.trimStart().startsWith(name)) &&
    /^send/i.test(clickBefore(row, GMAIL_SEND_MS)?.target ?? '');

  const stats: JoinStats = {
    rows: rows.length,
    snapshots: 0,
    deltas: 0,
    you: 0,
    clicks: clicks.length,
    verbs: 0,
    gmail: 0,
    unjoined_native: 0,
  };
  const place = (row: JoinRow): Placed | null => {
    const { t, span } = eventTime(row, spansByApp, spansBySurface);
    if (span) return { t, span_id: span.span_id, surface_identity: span.surface_identity };
    if (row.read !== 'ax') return { t, span_id: null, surface_identity: row.surface_identity };
    stats.unjoined_native += 1;
    return null;
  };

  const snapshots: JoinedSnapshot[] = [];
  for (const row of views) {
    const placed = place(row);
    if (!placed) continue;
    const { t, span_id, surface_identity } = placed;
    snapshots.push({ ts: row.ts, app: row.app ?? null, text: row.text, t, span_id, surface_identity });
  }

  const lineOf = (row: TextRow): JoinedLine => {
    const isSigned = isSelf(row.author);
    const isMail = !isSigned && isSentMail(row);
    if (isMail) stats.gmail += 1;
    const you = isSigned || isMail;
    const { ts, memo } = row;
    if (memo?.line?.you === you) return memo.line;
    const text = oneLine(
      isMail ? sentMailText(row.text) : stripPrefix(row.text, isSigned ? row.author : null),
    );
    const key = memo?.key ?? rowKey(row);
    const line = {
      ts,
      you,
      text,
      verb: null,
      sent: false,
      key,
      t: ts,
      span_id: null,
      surface_identity: null,
    };
    if (memo) memo.line = line;
    return line;
  };
  const deltas: JoinedLine[] = [];
  for (const row of lines) {
    // Made even when no span is found: the line is then ready for a later join that finds one.
    const line = lineOf(row);
    const placed = place(row);
    if (!placed || !line.text) continue;
    line.verb = line.you ? verbOf(clickBefore(row, CLICK_VERB_MS)) : null;
    line.sent = false;
    line.t = placed.t;
    line.span_id = placed.span_id;
    line.surface_identity = placed.surface_identity;
    deltas.push(line);
    if (line.you) stats.you += 1;
    if (line.verb) stats.verbs += 1;
  }
  // Stable, so lines of one moment stay in the order of `ts`.
  sortBy(deltas, (line) => line.t);
  return { deltas, snapshots, stats: { ...stats, snapshots: snapshots.length, deltas: deltas.length } };
}

/** The lines that `joinDeltas` gives, without holding up the process for a whole day of them. */
export async function joinInSlices({ rows, ...rest }: JoinInputs): Promise<JoinedLine[]> {
  const { clicks, lines } = sortRows(rows);
  const joined: JoinedLine[] = [];
  for (let first = 0; first < lines.length; first += LINES_PER_TURN) {
    await nextTurn();
    const slice = lines.slice(first, first + LINES_PER_TURN);
    joined.push(...joinDeltas({ ...rest, rows: [...clicks, ...slice] }).deltas);
  }
  sortBy(joined, (line) => line.t);
  return joined;
}

function sortRows(rows: readonly JoinRow[]) {
  const clicks: ClickRow[] = [];
  const lines: TextRow[] = [];
  const views: TextRow[] = [];
  for (const row of rows) {
    if (typeof row?.ts !== 'number') continue;
    if (row.kind === 'click' && typeof row.target === 'string' && row.target) clicks.push(row as ClickRow);
    if (typeof row.text !== 'string') continue;
    if (row.kind === 'delta' && row.text) lines.push(row as TextRow);
    if (row.kind === 'snapshot') views.push(row as TextRow);
  }
  for (const list of [clicks, lines, views]) sortBy(list, (row: JoinRow) => row.ts);
  return { clicks, lines, views };
}

/** Rows mostly come in order, and seeing that is far cheaper than a sort. */
function sortBy<Item>(items: Item[], timeOf: (item: Item) => number): void {
  const isSorted = items.every((item, i) => i === 0 || timeOf(items[i - 1]) <= timeOf(item));
  if (!isSorted) items.sort((a, b) => timeOf(a) - timeOf(b));
}

/** Searches by halving, since it is called for every line that the person typed. */
function latestClick(clicks: readonly ClickRow[] | undefined, ts: number, withinMs: number): ClickRow | null {
  if (!clicks) return null;
  let low = 0;
  let high = clicks.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (clicks[middle].ts <= ts) low = middle + 1;
    else high = middle;
  }
  return low > 0 && ts - clicks[low - 1].ts <= withinMs ? clicks[low - 1] : null;
}

/** A sent message reads: the sender's name, a line "to" and the recipient, the body. */
function sentMailText(text: string): string {
  const to = /\nto ([^\n]+)\n/.exec(text);
  if (to) return `to ${oneLine(to[1])}: ${text.slice(to.index + to[0].length)}`;
  return text.split('\n').slice(1).join('\n');
}

/** A control's name without its shortcut: "Send (Ctrl-Enter)" is "send". */
function verbOf(click: ClickRow | null): string | null {
  if (!click) return null;
  const name = oneLine(click.target.replace(/[\u200E\u200F\u202A-\u202E\u2066-\u2069]/g, ''));
  const hint = name.endsWith(')') ? name.indexOf('(') : -1;
  return (hint < 0 ? name : name.slice(0, hint).trimEnd()).toLowerCase() || null;
}

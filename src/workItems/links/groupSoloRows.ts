import { activeSecondsOf, cutText, groupBy, ONE_MINUTE_MS } from '@workmosaic/shared';
import type { ActivityItem, TaskEventRow } from '../../bridge/storeRows.ts';
import type { BlockRef } from './linkLedger.ts';

export const LINK_MIN_GROUP_ACTIVE_SEC = 300;
const LINK_MAX_BLOCKS_PER_GROUP = 12;
const LINK_ACTIVITY_PER_BLOCK = 8;
const TITLE_CHARS = 200;
const URL_CHARS = 300;

type Row = Pick<
  TaskEventRow,
  | 'id'
  | 'session_id'
  | 'local_date'
  | 'occurred_at'
  | 'title'
  | 'active_seconds'
  | 'duration_minutes'
  | 'activity'
>;
type SessionRow = Row & { session_id: string; local_date: string };

interface RequestBlock {
  block_id: string;
  start: string;
  active_seconds: number;
  title: string;
  activity: { url: string; title: string; seconds: number }[];
}

/** What the backend is sent about one session. */
export interface GroupRequest {
  group_id: string;
  label: string;
  date: string;
  active_seconds: number;
  n_blocks: number;
  /** The session's most active blocks, the earliest first. */
  blocks: RequestBlock[];
}

export interface LinkGroup {
  group_key: string;
  request: GroupRequest;
  /** All blocks of the session, also those that the request leaves out: the answer holds for every one. */
  block_refs: BlockRef[];
  /** When the latest block ended, breaks in it left out. */
  newest_ms: number;
  active_seconds: number;
}

/** Groups the rows by session. Only sessions that are long enough to ask the backend about are kept, earliest first. */
export function groupSoloRows(
  rows: readonly Row[],
  { minActiveSec = LINK_MIN_GROUP_ACTIVE_SEC, maxBlocks = LINK_MAX_BLOCKS_PER_GROUP } = {},
): LinkGroup[] {
  const sessionRows = rows.filter((row): row is SessionRow => Boolean(row.session_id && row.local_date));
  const firstStartMs = ({ request }: LinkGroup) => Date.parse(request.blocks[0].start) || 0;
  return [...groupBy(sessionRows, (row) => row.session_id).values()]
    .filter((session) => totalSeconds(session) >= minActiveSec)
    .map((session) => toGroup(session, maxBlocks))
    .sort((a, b) => firstStartMs(a) - firstStartMs(b));
}

function toGroup(rows: readonly SessionRow[], maxBlocks: number): LinkGroup {
  const inOrder = rows.toSorted((a, b) => startMs(a) - startMs(b));
  const mostActive = new Set(
    rows.toSorted((a, b) => activeSeconds(b) - activeSeconds(a)).slice(0, maxBlocks),
  );
  const [rowsOfMainTitle] = [...groupBy(rows, (row) => row.title).values()].sort(
    (a, b) => totalSeconds(b) - totalSeconds(a),
  );
  const { session_id, local_date } = inOrder[0];
  const active_seconds = Math.round(totalSeconds(rows));
  return {
    group_key: session_id,
    request: {
      group_id: session_id,
      label: cut(rowsOfMainTitle[0].title, TITLE_CHARS),
      date: local_date,
      active_seconds,
      n_blocks: rows.length,
      blocks: inOrder.filter((row) => mostActive.has(row)).map(toRequestBlock),
    },
    block_refs: inOrder.map((row) => ({ block_id: row.id, local_date: row.local_date })),
    newest_ms: Math.max(...rows.map(workedUntilMs)),
    active_seconds,
  };
}

function toRequestBlock(row: Row): RequestBlock {
  const activity: (Partial<ActivityItem> | null)[] = Array.isArray(row.activity) ? row.activity : [];
  return {
    block_id: row.id,
    start: row.occurred_at,
    active_seconds: Math.round(activeSeconds(row)),
    title: cut(row.title, TITLE_CHARS),
    activity: activity.slice(0, LINK_ACTIVITY_PER_BLOCK).map((entry) => ({
      url: cut(entry?.url, URL_CHARS),
      title: cut(entry?.title || entry?.app, TITLE_CHARS),
      seconds: Math.round(Number(entry?.seconds) || 0),
    })),
  };
}

const cut = (text: unknown, cap: number) => (typeof text === 'string' ? cutText(text, cap) : '');
const startMs = (row: Row) => Date.parse(row.occurred_at) || 0;
const activeSeconds = (row: Row) => Math.max(0, activeSecondsOf(row));
const totalSeconds = (rows: readonly Row[]) => rows.reduce((sum, row) => sum + activeSeconds(row), 0);

function workedUntilMs(row: Row): number {
  const minutes = row.duration_minutes ?? activeSeconds(row) / 60;
  return Date.parse(row.occurred_at) + Math.max(0, minutes) * ONE_MINUTE_MS || 0;
}

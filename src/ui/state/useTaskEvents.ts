import { messageOf } from '@workmosaic/shared';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { StatsSnapshot } from '../../bridge/channels/blocking.ts';
import type { StatsEvent } from '../../bridge/statsEvents.ts';
import { desktopApi } from '../desktopApi.ts';
import { type EarlyAnswer, newestPart } from '../firstAnswers.ts';
import { headOf, logPageError } from '../pageErrors.ts';

export const TASK_SNAPSHOT_POLL_MS = 60_000;

type TaskRow = Extract<StatsEvent, { kind: 'task_inserted' }>['row'];

const newerFirst = (a: TaskRow, b: TaskRow) =>
  a.occurred_at < b.occurred_at ? 1 : -Number(a.occurred_at > b.occurred_at);

/** For each merged list: how many rows at its head may belong to the tail. All rows below are frozen. */
const headLengths = new WeakMap<TaskRow[], number>();

/**
 * Merges only the head of the list, down to where the old or the new tail ends: this runs every few seconds of work,
 * over tens of thousands of rows.
 */
function withNewTail(rows: TaskRow[], tailRows: readonly TaskRow[]): TaskRow[] {
  const oldest = tailRows.toSorted(newerFirst).at(-1);
  let reach = headLengths.get(rows) ?? rows.length;
  while (oldest && reach < rows.length && rows[reach].occurred_at >= oldest.occurred_at) reach++;
  const frozen = rows.slice(0, reach).filter((row) => row.settled !== 0);
  const tail = new Map(tailRows.map((row) => [row.id, row]));
  for (const { id } of frozen) tail.delete(id);
  const head = [...tail.values(), ...frozen].sort(newerFirst);
  const merged = head.concat(rows.slice(reach));
  headLengths.set(merged, head.findLastIndex((row) => row.settled === 0) + 1);
  return merged;
}

/** The rows after one change that the background process reported. */
export function applyTaskEvent(rows: TaskRow[], event: StatsEvent): TaskRow[] {
  switch (event.kind) {
    case 'cleared':
      return [];
    case 'task_inserted': {
      const known = rows.some((row) => row.id === event.row.id);
      return known ? rows.map((row) => (row.id === event.row.id ? event.row : row)) : [event.row, ...rows];
    }
    case 'task_removed':
      return rows.filter((row) => row.id !== event.id);
    case 'tasks_tail_replaced':
      return withNewTail(rows, event.rows);
    default:
      return rows;
  }
}

interface Served {
  userId: string | undefined;
  tasks: TaskRow[];
  /** Whether all rows have arrived, and not only the newest. */
  primed: boolean;
  /** The last snapshot could not be read. */
  failed: boolean;
}

const nothingFor = (userId: string | undefined): Served => ({
  userId,
  tasks: [],
  primed: false,
  failed: false,
});

/** The rows after a snapshot has arrived. One that holds only some days replaces the known rows of those days. */
function withSnapshot(known: Served, snapshot: StatsSnapshot, before?: string): Served {
  const { taskEvents = [], isPrimed, hasOlder, since } = snapshot;
  const tasks = since
    ? [
        ...known.tasks.filter((row) => before !== undefined && row.occurred_at >= before),
        ...taskEvents,
        ...known.tasks.filter((row) => row.occurred_at < since),
      ]
    : taskEvents;
  return { userId: known.userId, tasks, primed: Boolean(isPrimed) && !hasOlder, failed: false };
}

/** What was just read is drawn before more is asked for. */
const afterPaint = () =>
  new Promise<void>((done) => {
    if (document.visibilityState === 'visible') requestAnimationFrame(() => setTimeout(done));
    else done();
  });

/** The person's timeline rows as the background process serves them, newest first. */
export function useTaskEvents(userId: string | undefined, early?: EarlyAnswer<StatsSnapshot>) {
  const [served, setServed] = useState(() => {
    const first = early?.peek();
    return first && userId && first.userId === userId
      ? withSnapshot(nothingFor(userId), first)
      : nothingFor(userId);
  });
  // The rows of one person must never be drawn for the next one, not even until their own arrive.
  if (served.userId !== userId) setServed(nothingFor(userId));
  const currentUserId = useRef(userId);
  currentUserId.current = userId;
  /** The background process counts the timeline's changes: this is its count for the rows that are here. */
  const revision = useRef<number>(undefined);
  /** Counts the snapshots, so that reading the older rows of one stops when the next arrives. */
  const snapshots = useRef(0);
  const { tasks, primed, failed } = served;

  /** Reads the older rows, part after part, until all are there. */
  const readOlder = useCallback(async (newest: StatsSnapshot) => {
    const [asked, ofSnapshot] = [currentUserId.current, snapshots.current];
    for (let { hasOlder, since } = newest; hasOlder; ) {
      await afterPaint();
      const part = await desktopApi()!.stats.getSnapshot({ before: since });
      if (currentUserId.current !== asked || snapshots.current !== ofSnapshot) return;
      const before = since;
      setServed((current) => withSnapshot(current, part, before));
      ({ hasOlder, since } = part);
    }
  }, []);

  const readSnapshot = useCallback(
    async (known?: number) => {
      const api = desktopApi();
      const asked = currentUserId.current;
      if (!api || !asked) return;
      try {
        const snapshot = await api.stats.getSnapshot({ ...newestPart(), revision: known });
        if (currentUserId.current !== asked) return;
        if (snapshot.userId && snapshot.userId !== asked) {
          logPageError('renderer_snapshot_user_mismatch');
          return;
        }
        if (snapshot.isUnchanged) return;
        snapshots.current += 1;
        revision.current = snapshot.revision;
        setServed((current) => withSnapshot(current, snapshot));
        await readOlder(snapshot);
      } catch (error) {
        console.error('[useTaskEvents] getSnapshot failed:', error);
        logPageError('renderer_snapshot_failed', { message: headOf(messageOf(error)) });
        if (currentUserId.current === asked) setServed({ ...nothingFor(asked), failed: true });
      }
    },
    [readOlder],
  );

  useEffect(() => {
    const first = early?.take();
    if (!userId) return;
    if (first?.userId === userId) {
      revision.current = first.revision;
      // What is missing then is asked for every minute.
      readOlder(first).catch(() => undefined);
    } else {
      void readSnapshot();
    }
    // The pushes have kept the rows current, unless one was lost.
    const onVisibility = () => document.visibilityState === 'visible' && void readSnapshot(revision.current);
    document.addEventListener('visibilitychange', onVisibility);
    return () => document.removeEventListener('visibilitychange', onVisibility);
  }, [userId, readSnapshot, readOlder, early]);

  useEffect(() => {
    if (!userId || primed) return;
    const poll = setInterval(() => void readSnapshot(), TASK_SNAPSHOT_POLL_MS);
    return () => clearInterval(poll);
  }, [userId, primed, readSnapshot]);

  useEffect(
    () =>
      desktopApi()?.stats.onEvent((event) => {
        const isOfBlocks = event.kind === 'block_inserted' || event.kind === 'unblock_day_updated';
        if (!isOfBlocks && revision.current !== undefined) revision.current += 1;
        setServed((current) => {
          const changed = applyTaskEvent(current.tasks, event);
          return changed === current.tasks ? current : { ...current, tasks: changed };
        });
      }),
    [],
  );

  return useMemo(
    () => ({ tasks, primed, failed, readSnapshot: () => readSnapshot() }),
    [tasks, primed, failed, readSnapshot],
  );
}

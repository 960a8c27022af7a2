import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { StatsEvent } from '../../bridge/statsEvents.ts';
import { desktopApi } from '../desktopApi.ts';
import { headOf, logPageError, messageOf } from '../pageErrors.ts';

export const TASK_SNAPSHOT_POLL_MS = 60_000;

type TaskRow = Extract<StatsEvent, { kind: 'task_inserted' }>['row'];

/** Sorts only what isn't in order yet: with every few seconds of work, tens of thousands of rows come by here. */
function newestFirst(rows: TaskRow[]): TaskRow[] {
  const isSorted = rows.every((row, index) => index === 0 || row.occurred_at <= rows[index - 1].occurred_at);
  if (isSorted) return rows;
  return rows.sort((a, b) =>
    a.occurred_at < b.occurred_at ? 1 : Number(a.occurred_at > b.occurred_at) * -1,
  );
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
    case 'tasks_tail_replaced': {
      const frozen = rows.filter((row) => row.settled !== 0);
      // The tail is short and the frozen rows are many: only the tail's ids are worth an index.
      const tail = new Map(event.rows.map((row) => [row.id, row]));
      for (const { id } of frozen) tail.delete(id);
      return newestFirst([...tail.values(), ...frozen]);
    }
    default:
      return rows;
  }
}

interface Served {
  userId: string | undefined;
  tasks: TaskRow[];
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

/** The person's timeline rows as the background process serves them, newest first. */
export function useTaskEvents(userId: string | undefined) {
  const [served, setServed] = useState(() => nothingFor(userId));
  // The rows of one person must never be drawn for the next one, not even until their own arrive.
  if (served.userId !== userId) setServed(nothingFor(userId));
  const currentUserId = useRef(userId);
  currentUserId.current = userId;
  const { tasks, primed, failed } = served;

  const readSnapshot = useCallback(async () => {
    const api = desktopApi();
    const asked = currentUserId.current;
    if (!api || !asked) return;
    try {
      const snapshot = await api.stats.getSnapshot();
      if (currentUserId.current !== asked) return;
      if (snapshot.userId && snapshot.userId !== asked) {
        logPageError('renderer_snapshot_user_mismatch');
        return;
      }
      setServed({
        userId: asked,
        tasks: snapshot.taskEvents ?? [],
        primed: Boolean(snapshot.isPrimed),
        failed: false,
      });
    } catch (error) {
      console.error('[useTaskEvents] getSnapshot failed:', error);
      logPageError('renderer_snapshot_failed', { message: headOf(messageOf(error) ?? error) });
      if (currentUserId.current === asked) setServed({ ...nothingFor(asked), failed: true });
    }
  }, []);

  useEffect(() => {
    if (!userId) return;
    void readSnapshot();
    const onVisibility = () => document.visibilityState === 'visible' && void readSnapshot();
    document.addEventListener('visibilitychange', onVisibility);
    return () => document.removeEventListener('visibilitychange', onVisibility);
  }, [userId, readSnapshot]);

  useEffect(() => {
    if (!userId || primed) return;
    const poll = setInterval(readSnapshot, TASK_SNAPSHOT_POLL_MS);
    return () => clearInterval(poll);
  }, [userId, primed, readSnapshot]);

  useEffect(
    () =>
      desktopApi()?.stats.onEvent((event) =>
        setServed((current) => {
          const changed = applyTaskEvent(current.tasks, event);
          return changed === current.tasks ? current : { ...current, tasks: changed };
        }),
      ),
    [],
  );

  return useMemo(() => ({ tasks, primed, failed, readSnapshot }), [tasks, primed, failed, readSnapshot]);
}

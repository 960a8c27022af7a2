import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ONE_MINUTE_MS } from '@workmosaic/shared';
import { onTestFinished } from 'vitest';
import type { TaskEventRow } from '../../bridge/storeRows.ts';
import { TaskEventStore } from '../taskEventStore.ts';
import { UserContextStore } from '../userContextStore.ts';

/** "09:30" or "09:30:15" on 10 March 2026, or on another day, in UTC. */
export const at = (time: string, day = '2026-03-10'): number => Date.parse(`${day}T${time}Z`);

/** A final row of Ada's, active throughout. */
export function aRow(
  title: string,
  time: string,
  minutes: number,
  fields: Partial<TaskEventRow> = {},
): TaskEventRow {
  const day = fields.local_date ?? '2026-03-10';
  const [start, end] = [0, minutes].map((later) =>
    new Date(at(time, day) + later * ONE_MINUTE_MS).toISOString(),
  );
  return {
    id: `${day} ${time}`,
    user_id: 'ada',
    occurred_at: start,
    title,
    duration_minutes: Math.round(minutes),
    active_seconds: minutes * 60,
    source: 'inferred',
    inference_window: `[${start},${end})`,
    session_id: title,
    local_date: day,
    surfaces: [`app:${title}`],
    evidence: null,
    settled: 1,
    description: null,
    activity: null,
    ...fields,
  };
}

/** Real stores in a folder that goes with the test, an account that the test can switch, and the log's lines. */
export function aTimeline(rows: readonly TaskEventRow[] = []) {
  const userDataDir = mkdtempSync(join(tmpdir(), 'timeline-'));
  const taskEventStore = new TaskEventStore({ userDataDir });
  onTestFinished(() => {
    taskEventStore.close();
    rmSync(userDataDir, { recursive: true, force: true });
  });
  const add = (...added: TaskEventRow[]) => {
    for (const row of added) {
      taskEventStore.insert(row);
      if (row.activity)
        taskEventStore.setBlockDescription({ id: row.id, description: '', activity: row.activity });
    }
  };
  add(...rows);
  const state = { userId: 'ada' as string | null, nowMs: at('09:00', '2026-03-11') };
  const user = () => (state.userId ? { id: state.userId } : null);
  const logged: { evt: string; [field: string]: unknown }[] = [];
  return {
    userDataDir,
    taskEventStore,
    contextStore: new UserContextStore({ userDataDir }),
    add,
    state,
    logged,
    logger: { log: (event: (typeof logged)[number]) => void logged.push(event) },
    now: () => state.nowMs,
    today: () => new Date(state.nowMs).toISOString().slice(0, 10),
    currentUserId: () => state.userId,
    authManager: {
      ensureValidToken: async () => true,
      getCurrentUser: user,
      getSession: () => ({ access_token: `token of ${state.userId}`, user: user() }),
    },
  };
}

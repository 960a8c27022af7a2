import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { ONE_DAY_MS, ONE_MINUTE_MS } from '@workmosaic/shared';
import { type Span, TaskEventStore } from '../../src/stats/index.ts';

/** What an ordinary day at the computer leaves. */
const VISITS = 300;
const ROWS = 110;
const TASKS = 20;
const TYPED_LINES = 80;
const FINISHED = 12;
const DAYS_AT_ONCE = 20;

const APPS = ['Code', 'Slack', 'Mail', 'Terminal', 'Google Chrome', 'Google Chrome', 'Figma'];
const SENTENCE = 'The client asked for the new figures by Friday, and for a word on what has changed since. ';

interface Place {
  surface_type: 'app' | 'web';
  surface_identity: string;
  app: string;
}

function placeOf(index: number): Place {
  const app = APPS[index % APPS.length];
  return app === 'Google Chrome'
    ? { app, surface_type: 'web', surface_identity: `https://docs.example.com/page-${index % 90}` }
    : { app, surface_type: 'app', surface_identity: `app:${app}#file:${index % 40}` };
}

const idOf = (kind: string, day: number, index: number) =>
  `${kind}-0000-4000-${String(day).padStart(4, '0')}-${String(index).padStart(12, '0')}`;

/** One working day: the lines of its ledgers, and its rows of the timeline. */
function workingDay(userId: string, day: number, startMs: number) {
  const local_date = new Date(startMs).toISOString().slice(0, 10);
  const common = { user_id: userId, local_date };
  const sessionOf = (index: number) => idOf('0000000a', day, Math.floor((index * TASKS) / VISITS));
  const visits = Array.from({ length: VISITS }, (_, index): Span => {
    const openedMs = startMs + index * 1.5 * ONE_MINUTE_MS;
    return {
      span_id: idOf('0000000b', day, index),
      session_id: null,
      ...common,
      ...placeOf(index),
      tab_id: null,
      surface_title: `Figures of quarter ${index % 4}, draft ${index}`,
      surface_text: SENTENCE.repeat(1 + (index % 7)),
      first_opened_at: openedMs,
      last_active_at: openedMs + 80_000,
      active_seconds: 75,
      media_active_seconds: 0,
      promoted: true,
      classifier_label: 'focus',
    };
  });
  const typed = Array.from({ length: TYPED_LINES }, (_, index) => ({
    ts: startMs + index * 5 * ONE_MINUTE_MS,
    ...common,
    ...placeOf(index),
    tab_id: null,
    read: 'ax',
    why: 'sent',
    kind: 'delta',
    author: 'Ada:',
    text: SENTENCE,
  }));
  const threads = visits.map(({ span_id, last_active_at }, index) => ({
    span_id,
    session_id: sessionOf(index),
    ts: last_active_at,
  }));
  const rows = Array.from({ length: ROWS }, (_, index) => {
    const [fromMs, toMs] = [index, index + 0.95].map((at) => startMs + at * 4 * ONE_MINUTE_MS);
    const [start, end] = [fromMs, toMs].map((ms) => new Date(ms).toISOString());
    const { surface_identity, app } = placeOf(index);
    return {
      id: idOf('0000000c', day, index),
      ...common,
      occurred_at: start,
      title: `Task ${(index * 7) % 23} of the quarter`,
      duration_minutes: 4,
      active_seconds: 220,
      source: 'inferred',
      inference_window: `[${start},${end})`,
      session_id: idOf('0000000a', day, (index * 7) % TASKS),
      surfaces: [surface_identity.split('#')[0]],
      evidence: SENTENCE,
      activity: [0, 1, 2].map((at) => ({ app, title: `Figures, draft ${index + at}`, seconds: 70 })),
    };
  });
  return { local_date, startMs, visits, typed, threads, rows };
}

type WorkingDay = ReturnType<typeof workingDay>;

function storeDays(store: TaskEventStore, userId: string, days: readonly WorkingDay[]): void {
  const stored = store.withHandle((db) => {
    const describe = db.prepare("UPDATE task_events SET description = '', activity = ? WHERE id = ?");
    const finish = db.prepare('INSERT INTO done_entries VALUES (?, ?, ?, ?, ?, ?, ?, ?)');
    db.transaction(() => {
      for (const { local_date, startMs, rows } of days) {
        for (const row of rows) {
          store.insert(row);
          describe.run(JSON.stringify(row.activity), row.id);
        }
        for (const { id, title, session_id } of rows.slice(0, FINISHED)) {
          const evidence = JSON.stringify([{ time: '10:00', kind: 'line', text: SENTENCE }]);
          finish.run(userId, local_date, session_id, id, title, 'done', `Sent ${title}`, evidence);
        }
        store.markDoneDay(userId, local_date, new Date(startMs + ONE_DAY_MS).toISOString());
      }
    })();
  });
  if (!stored.success) throw new Error(stored.error);
}

/** Puts so many days of daily use before what a data folder holds, in the forms in which the program keeps them. */
export function addPastDays(folder: string, days: number): void {
  const ledgers = { visits: 'task-spans', threads: 'task-attributions', typed: 'task-deltas' };
  const pathOf = (name: string) => join(folder, 'logs', `${name}.jsonl`);
  const [newest] = readFileSync(pathOf(ledgers.visits), 'utf8').split('\n', 1);
  const { user_id: userId, first_opened_at } = JSON.parse(newest) as Span;
  const firstMs = new Date(first_opened_at).setUTCHours(8, 0, 0, 0) - days * ONE_DAY_MS;
  const isWorkday = (ms: number) => ![0, 6].includes(new Date(ms).getUTCDay());
  const starts = Array.from({ length: days }, (_, day) => firstMs + day * ONE_DAY_MS).filter(isWorkday);

  const store = new TaskEventStore({ userDataDir: folder });
  const lines: Record<keyof typeof ledgers, string[]> = { visits: [], threads: [], typed: [] };
  for (let at = 0; at < starts.length; at += DAYS_AT_ONCE) {
    const some = starts.slice(at, at + DAYS_AT_ONCE).map((ms, index) => workingDay(userId, at + index, ms));
    storeDays(store, userId, some);
    for (const day of some) {
      for (const kind of ['visits', 'threads', 'typed'] as const) {
        lines[kind].push(...day[kind].map((record) => `${JSON.stringify(record)}\n`));
      }
    }
  }
  store.close();
  for (const [kind, name] of Object.entries(ledgers)) {
    const past = lines[kind as keyof typeof ledgers].join('');
    writeFileSync(pathOf(name), past + readFileSync(pathOf(name), 'utf8'));
  }
}

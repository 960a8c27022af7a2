import { rowEndMs, shownTitle, TASK_INFERENCE_CONFIG } from '@workmosaic/shared';
import { TaskEventStore } from '../../src/stats/taskEventStore.ts';

/** One stretch of the stored timeline. */
export interface TimelineEntry {
  title: string;
  /** ISO 8601, as is `end`. */
  start: string;
  end: string;
  active_seconds: number;
  /** Whether the stretch is final. Others may still be derived anew. */
  settled: boolean;
  surfaces: string[];
  /** Whose it is, by id or mail address. */
  account: string;
}

/** What the program has stored for everybody, in the order of the day. */
export function readTimeline(userDataDir: string): TimelineEntry[] {
  const store = new TaskEventStore({ userDataDir });
  try {
    const people = store.withHandle(
      (db) => db.prepare('SELECT DISTINCT user_id FROM task_events').pluck().all() as string[],
    );
    return (people.success ? people.data : [])
      .flatMap((userId) => store.selectRange({ userId, fromIso: '0000', toIso: '9999' }).data)
      .map((row) => ({
        title: row.title,
        start: row.occurred_at,
        end: new Date(rowEndMs(row) ?? Date.parse(row.occurred_at)).toISOString(),
        active_seconds: row.active_seconds ?? 0,
        settled: row.settled === 1,
        surfaces: row.surfaces ?? [],
        account: row.user_id,
      }))
      .sort((a, b) => a.start.localeCompare(b.start));
  } finally {
    store.close();
  }
}

/** One list, with a stretch a line. */
export function toJson(entries: readonly TimelineEntry[]): string {
  const lines = entries.map(({ account: _, ...entry }) => `  ${JSON.stringify(entry)}`);
  return `[\n${lines.join(',\n')}\n]`;
}

/** For people to read: a heading a day, and a line a stretch. */
export function toText(stored: readonly TimelineEntry[], timeZone: string): string {
  if (stored.length === 0) return 'Nothing was recorded on this day.';
  const entries = stored.map((entry) => ({ ...entry, title: shownTitle(entry.title) }));
  const clock = new Intl.DateTimeFormat('en-GB', { timeZone, timeStyle: 'short' });
  const calendar = new Intl.DateTimeFormat('en-GB', { timeZone, dateStyle: 'full' });
  const severalPeople = new Set(entries.map(({ account }) => account)).size > 1;
  const headingOf = ({ start, account }: TimelineEntry) =>
    calendar.format(Date.parse(start)) + (severalPeople ? `, ${account}` : '');

  const width = Math.max(...entries.map(({ title }) => title.length));
  const isGlance = ({ active_seconds }: TimelineEntry) => active_seconds < TASK_INFERENCE_CONFIG.GLANCE_SEC;
  const lineOf = ({ title, start, end, active_seconds, settled, surfaces }: TimelineEntry) => {
    const [from, until] = [start, end].map((instant) => clock.format(Date.parse(instant)));
    const places = surfaces.map((surface) => surface.replace(/^app:/, '')).join(', ');
    const columns = [
      `${from} – ${until}`,
      duration(active_seconds).padStart(10),
      title.padEnd(width),
      places,
    ];
    return `  ${columns.join('  ')}${settled ? '' : ' (not final yet)'}`;
  };

  const days = new Map<string, TimelineEntry[]>();
  for (const entry of entries) days.set(headingOf(entry), [...(days.get(headingOf(entry)) ?? []), entry]);
  return [...days]
    .map(([heading, stretches]) => {
      const glances = stretches.filter(isGlance);
      // As on the pages: one alone is shown like everything else.
      const areFolded = glances.length > 1;
      const listed = areFolded ? stretches.filter((entry) => !isGlance(entry)) : stretches;
      return [
        `${heading}: ${activeTime(stretches)}`,
        ...listed.map(lineOf),
        ...(areFolded ? [`  Brief glances: ${glances.length} tasks, ${activeTime(glances)}`] : []),
      ].join('\n');
    })
    .join('\n\n');
}

function activeTime(entries: readonly TimelineEntry[]): string {
  return duration(entries.reduce((sum, { active_seconds }) => sum + active_seconds, 0));
}

function duration(seconds: number): string {
  const minutes = Math.round(seconds / 60);
  return minutes < 60 ? `${minutes} min` : `${Math.floor(minutes / 60)} h ${minutes % 60} min`;
}

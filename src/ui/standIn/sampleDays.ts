import { activeSecondsOf, sumOf } from '@workmosaic/shared';
import type { LiveRow } from '../../bridge/channels/timeline.ts';
import type { BlockRow, TaskEventRow } from '../../bridge/storeRows.ts';
import type { DoneEntry } from '../done/index.ts';
import type { BlockSpan } from '../surfaces/index.ts';
import { addLocalDays, hostDateKey } from '../time/index.ts';

/** Made-up work, the same at every drawing. */

export const SAMPLE_USER = {
  id: 'sample-user',
  email: 'mira@example.com',
  user_metadata: { full_name: 'Mira Lindqvist' },
};

interface Piece {
  title: string;
  /** Minutes. */
  length: number;
  surfaces: string[];
  description: string;
  pages?: [title: string, url: string | null, minutes: number][];
}

const PIECES: readonly Piece[] = [
  {
    title: 'Checkout redesign',
    length: 74,
    surfaces: ['figma.com', 'app:Slack'],
    description: 'Comparing the two-step and the one-page checkout, with notes from Tuesday’s interviews.',
    pages: [
      ['Checkout v3 – Figma', 'https://www.figma.com/file/checkout', 51],
      ['#checkout', null, 9],
    ],
  },
  {
    title: 'Standup',
    length: 16,
    surfaces: ['app:zoom.us'],
    description: 'Daily call with the payments group.',
  },
  {
    title: 'Payment retries',
    length: 96,
    surfaces: ['app:Cursor', 'github.com', 'app:Terminal'],
    description: 'Making a declined card try again without charging twice.',
    pages: [
      ['retry_policy.ts – payments', null, 63],
      ['Retry declined cards · Pull request 482', 'https://github.com/acme/payments/pull/482', 17],
      ['Idempotent requests', 'https://docs.example.com/api/idempotency', 6],
    ],
  },
  {
    title: 'Email',
    length: 22,
    surfaces: ['mail.google.com'],
    description: 'Answering the bank about the test accounts.',
  },
  {
    title: 'Hiring: product designer',
    length: 41,
    surfaces: ['docs.google.com', 'linkedin.com'],
    description: 'Reading four portfolios and writing the task for the second round.',
    pages: [['Second round – Google Docs', 'https://docs.google.com/document/second-round', 24]],
  },
  {
    title: 'Quarterly plan',
    length: 63,
    surfaces: ['notion.so', 'app:Notes'],
    description: 'Cutting the plan to three goals.',
  },
  { title: 'Scrolling x.com', length: 7, surfaces: ['x.com'], description: 'A look at the feed.' },
];

const LONG_TITLES = [
  'Überarbeitung der Rechnungsstellungsschnittstelle für Sammelrechnungen im Großkundengeschäft',
  '四半期の売上報告書を確認し、地域ごとの差異について経営会議向けの説明資料を作成する',
  'مراجعة عقد التوريد مع الفريق القانوني وإرسال الملاحظات النهائية',
  'Подготовка презентации для ежегодной встречи партнёров и согласование программы',
  'Investigating_why_the_nightly_export_job_of_the_data_warehouse_silently_skips_partitions',
];

const minutesToMs = (minutes: number) => minutes * 60_000;

function rowOf(piece: Piece, startMs: number, minutes: number, id: string): TaskEventRow {
  const endMs = startMs + minutesToMs(minutes);
  return {
    id,
    user_id: SAMPLE_USER.id,
    occurred_at: new Date(startMs).toISOString(),
    title: piece.title,
    duration_minutes: Math.round(minutes * 0.84),
    active_seconds: Math.round(minutes * 60 * 0.84),
    source: 'inferred',
    inference_window: `[${new Date(startMs).toISOString()},${new Date(endMs).toISOString()})`,
    session_id: `session ${piece.title}`,
    local_date: hostDateKey(new Date(startMs)),
    surfaces: piece.surfaces,
    evidence: piece.description,
    settled: 1,
    description: piece.description,
    activity: (piece.pages ?? []).map(([title, url, pageMinutes]) => ({
      title,
      seconds: pageMinutes * 60,
      ...(url ? { url } : { app: piece.surfaces[0].replace('app:', '') }),
    })),
  };
}

/** One working day from nine o'clock, as far as it has come. */
function ordinaryDay(day: Date, untilMs: number): TaskEventRow[] {
  const rows: TaskEventRow[] = [];
  let startMs = new Date(day).setHours(8, 52 + (day.getDate() % 5) * 4, 0, 0);
  const first = day.getDate() % PIECES.length;
  for (let index = 0; index < 8; index++) {
    const piece = PIECES[(first + index) % PIECES.length];
    const length = piece.length + ((day.getDate() * 7 + index * 11) % 17) - 8;
    if (startMs + minutesToMs(length) > untilMs) break;
    rows.push(rowOf(piece, startMs, length, `${hostDateKey(day)}-${index}`));
    startMs += minutesToMs(length + (index === 3 ? 48 : 1 + (index % 3)));
  }
  return rows;
}

/** Hundreds of scraps with long names in several scripts: tasks of 2, 6, 10 and up to 38 minutes, again and again. */
function crowdedDay(day: Date, count: number): TaskEventRow[] {
  const startOfDay = new Date(day).setHours(6, 0, 0, 0);
  return Array.from({ length: count }, (_, index) => {
    const task = Math.floor(Math.sqrt(index % 100)) + Math.floor(index / 100);
    const piece = { ...PIECES[task % PIECES.length], title: LONG_TITLES[task % LONG_TITLES.length] };
    return rowOf(piece, startOfDay + minutesToMs(index * 2), 2, `${hostDateKey(day)}-${index}`);
  });
}

const isWorkday = (day: Date) => day.getDay() > 0 && day.getDay() < 6;

/** Rows of the last days, oldest first. */
export function sampleRows(days: number, kind: 'ordinary' | 'crowded', now = new Date()): TaskEventRow[] {
  const rows: TaskEventRow[] = [];
  for (let back = 0; back < days; back++) {
    const day = addLocalDays(now, -back);
    if (kind === 'crowded') rows.push(...crowdedDay(day, back < 7 ? 500 : 330));
    else if (isWorkday(day) || back === 0) rows.push(...ordinaryDay(day, now.getTime() - minutesToMs(20)));
  }
  return rows.sort((a, b) => (a.occurred_at < b.occurred_at ? -1 : 1));
}

/** The task that goes on right now. */
export function sampleLiveRow(rows: readonly TaskEventRow[], now = new Date()): LiveRow | null {
  const last = rows.filter((row) => row.local_date === hostDateKey(now)).at(-1);
  if (!last) return null;
  const startMs = Date.parse(last.occurred_at) + minutesToMs((last.duration_minutes ?? 0) / 0.84 + 2);
  const minutes = (now.getTime() - startMs) / 60_000;
  if (minutes <= 1) return null;
  const row = rowOf(PIECES[2], startMs, minutes, 'live');
  return { ...row, settled: 0, is_live: true, current_task: row.title } as LiveRow;
}

type SampledRow = Omit<TaskEventRow, 'settled' | 'description' | 'activity'>;

/** A few stretches of each surface of the rows. */
export function sampleSpans(rows: readonly SampledRow[], from: number, to: number): BlockSpan[] {
  return rows
    .filter((row) => Date.parse(row.occurred_at) < to && Date.parse(row.occurred_at) >= from - 1)
    .flatMap((row) => {
      const startMs = Date.parse(row.occurred_at);
      const lengthMs = minutesToMs((row.duration_minutes ?? 1) / 0.84);
      const surfaces = row.surfaces ?? [];
      const slices = Math.max(surfaces.length, Math.min(9, Math.floor(lengthMs / 420_000)));
      // The person is now more, now less active. Together the slices have the active time of the row.
      const weights = Array.from({ length: slices }, (_, index) => 12 + (index % 6));
      const secondsEach = activeSecondsOf(row) / sumOf(weights, (weight) => weight);
      return weights.map((weight, index): BlockSpan => {
        const surface = surfaces[index % surfaces.length];
        const isApp = surface.startsWith('app:');
        const first = startMs + (lengthMs * index) / slices;
        const last = startMs + (lengthMs * (index + 0.94)) / slices;
        return {
          span_id: `${row.id}-${index}`,
          surface_type: isApp ? 'app' : 'web',
          surface_identity: isApp ? surface : `https://${surface}/`,
          app: isApp ? surface.slice(4) : 'Google Chrome',
          first_opened_at: first,
          last_active_at: last,
          active_seconds: secondsEach * weight,
          media_active_seconds: surface === 'app:zoom.us' ? 600 : 0,
          session_id: row.session_id,
        };
      });
    })
    .sort((a, b) => a.first_opened_at - b.first_opened_at);
}

export function sampleBlocks(day: string): BlockRow[] {
  const held: [string, string | null, string | null][] = [
    ['14:12', 'https://www.youtube.com/watch?v=sample', null],
    ['13:05', null, 'Steam'],
    ['11:47', 'https://www.reddit.com/r/all', null],
    ['10:20', 'https://news.ycombinator.com/', null],
    ['09:31', 'https://x.com/home', null],
  ];
  return held.map(([time, url, app], index) => ({
    id: `${day}-block-${index}`,
    occurred_at: new Date(`${day}T${time}:00`).toISOString(),
    local_date: day,
    url,
    app_name: app,
    page_title: url ? 'A page that can wait' : null,
    reason: 'Not part of the work that you planned for now.',
    source: 'ai',
    confidence: 0.93,
    active_task_title: 'Payment retries',
    device_id: null,
  }));
}

export function sampleDone(day: string): DoneEntry[] {
  const entry = (time: string, title: string, thread: string, kind: string, evidence: object): DoneEntry => ({
    local_date: day,
    session_id: `session ${thread}`,
    thread_label: thread,
    kind,
    title,
    evidence: [{ time, ...evidence }],
  });
  return [
    entry('09:58', 'Sent the bank the test accounts', 'Email', 'done', {
      surface_type: 'web',
      surface_identity: 'https://mail.google.com/mail/u/0',
      surface_title: 'Test accounts – Gmail',
    }),
    entry('11:42', 'Shipped retries for declined cards', 'Payment retries', 'done', {
      kind: 'push',
      repo: 'acme/payments',
      url: 'https://github.com/acme/payments/commit/1f3',
    }),
    entry('14:05', 'Wrote the task for the second round', 'Hiring: product designer', 'progress', {
      surface_type: 'web',
      surface_identity: 'https://docs.google.com/document/second-round',
      surface_title: 'Second round',
    }),
    entry('15:30', 'Met the payments group', 'Standup', 'done', {
      kind: 'meeting',
      surface_type: 'app',
      surface_identity: 'app:zoom.us',
      app: 'zoom.us',
    }),
  ];
}

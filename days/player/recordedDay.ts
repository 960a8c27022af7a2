import { readFileSync } from 'node:fs';
import { isTimeZone, ONE_DAY_MS, TICKET_SOURCES } from '@workmosaic/shared';
import { z } from 'zod';
import { PLAYED_AGENTS } from '../../src/platform/workbench/playedAgents.ts';
import { REPOSITORY_NAME } from '../../src/platform/workbench/playedRepositories.ts';
import { READ_FAULTS } from '../../src/platform/workbench/scriptedDesktop.ts';

const SECOND_MS = 1000;

/** Counts from the day's start, in hours, minutes and seconds; a long day has more than 24 hours. */
const sinceStart = z
  .string()
  .regex(/^\d+:[0-5]\d:[0-5]\d$/, 'must be a time since the start, such as "01:30:00"')
  .transform(durationMs);

const clockCorrection = z
  .string()
  .regex(/^[+-]\d+:[0-5]\d:[0-5]\d$/, 'must be a correction, such as "+00:20:00"')
  .transform((text) => (text.startsWith('-') ? -1 : 1) * durationMs(text.slice(1)));

const timeZone = z.string().refine(isTimeZone, 'must be a time zone, such as "Europe/Berlin"');

/** An application by its name, or false when none is any more. */
const applicationOrNone = z.union([z.string().min(1), z.literal(false)]);

const focus = z.object({
  app: z.string().min(1),
  title: z.string().optional(),
  pid: z.number().int().positive().optional(),
});

const conversation = z.strictObject({
  app: z.string().min(1),
  name: z.string(),
  lines: z.array(z.string()).optional(),
});

const window = z
  .strictObject({
    text: z.array(z.string()),
    sidebar: z.array(z.string()),
    draft: z.string(),
    thread: z.array(z.string()),
    isGerman: z.boolean(),
    account: z.string().min(1),
    readFault: z.enum(READ_FAULTS),
  })
  .partial();

const visit = z.object({
  browser: z.string().min(1).default('Google Chrome'),
  tab: z.number().int().default(1),
  url: z.string(),
  title: z.string().default(''),
  /** What the page says, as the extension extracts it. */
  extract: z.string().default(''),
  /** A film plays on it, which may be watched without touching anything. */
  playing: z.boolean().optional(),
  seconds: z.number().positive(),
});

const prompt = z.strictObject({
  agent: z.enum(PLAYED_AGENTS).default('claude-code'),
  conversation: z.string().min(1),
  project: z.string().min(1).optional(),
  text: z.string().min(1),
});

const push = z.strictObject({
  repository: z.string().regex(REPOSITORY_NAME, 'must be an owner and a name, such as "acme/webapp"'),
  branch: z.string().min(1).default('main'),
  commits: z.array(z.string().min(1)).min(1),
});

const happenings = {
  /** The person keeps typing from then on, or stops. */
  input: z.boolean(),
  /** Comes to the front, or shows another title there. */
  focus,
  /** Begins now; the extension reports it when it ends. */
  visit,
  /** Sent to a coding agent, which writes it into its transcript. */
  prompt,
  /** A chat or a note is opened, and its application comes to the front. */
  conversation,
  /** What the window in front shows from now on. */
  window,
  /** The control that the person clicks on the page in front. */
  click: z.string().min(1),
  /** A line that the person writes in the application or on the page in front. */
  write: z.string().min(1),
  /** A line that arrives there. */
  receive: z.string().min(1),
  /** Committed and pushed, in a real repository. */
  push,
  /** The address of a page that the browser's extension holds back. */
  blocked: z.url(),
  lock: z.boolean(),
  sleep: z.boolean(),
  /** The program ends and starts again. */
  restart: z.literal(true),
  /** The application that holds the microphone and is heard, for as long as the call lasts. */
  call: applicationOrNone,
  /** The application that plays sound. */
  playing: applicationOrNone,
  /** Whether the backend can be reached. */
  backend: z.boolean(),
  /** The computer's clock is set, by this much. */
  clock: clockCorrection,
  /** The time zone in which the computer is from then on. */
  zone: timeZone,
  /** The mail address of whoever signs in, in place of who was there. */
  account: z.email(),
  /** What a page asks when the person does something there: the channel, then its arguments. */
  request: z.tuple([z.string().min(1)], z.unknown()),
  /** The ticket source that the person connects, through its consent page. */
  connect: z.enum(TICKET_SOURCES),
  /** The entry of the tray's menu that the person clicks. */
  tray: z.string().min(1),
  /** The title of the notice that the person clicks. */
  notice: z.string().min(1),
  end: z.literal(true),
};

const circumstances = {
  at: sinceStart,
  /** So many times 24 hours later. */
  day: z.number().int().nonnegative().optional(),
  /** The mail address of the colleague at whose computer it happens. */
  who: z.email().optional(),
  /** Under this name later events find the request's answer. */
  as: z.string().regex(/^\w+$/).optional(),
};

const event = z
  .strictObject({ ...circumstances, ...z.strictObject(happenings).partial().shape })
  .refine((given) => Object.keys(given).some((key) => key in happenings), 'must say what happens')
  .transform(({ day = 0, ...given }) => ({ ...given, at: day * ONE_DAY_MS + given.at }));

const platform = z.enum(['darwin', 'win32']);
const settings = z.record(z.string(), z.unknown());

const recordedDay = z.object({
  platform,
  timezone: timeZone,
  start: z.iso.datetime({ offset: true }).transform((iso) => Date.parse(iso)),
  settings: settings.default({}),
  /** By mail address, where a colleague's computer differs from the person's. */
  colleagues: z.record(z.email(), z.object({ platform, settings }).partial()).default({}),
  labels: z
    .array(z.object({ match: z.string(), label: z.string(), evidence: z.string().optional() }))
    .default([]),
  /** The backend words its answers as a language model does, by this seed. */
  model: z.int().optional(),
  events: z.array(event).min(1).transform(inOrder),
});

/** A working day as data, with every time in milliseconds. */
export type RecordedDay = z.infer<typeof recordedDay>;
/** Where and when a computer is switched on. */
export type Setting = Pick<RecordedDay, 'platform' | 'timezone' | 'start' | 'settings'>;
export type DayEvent = RecordedDay['events'][number];
export type Happening = Omit<DayEvent, 'at'>;
export type Visit = z.infer<typeof visit>;

/** Whether the person does something with the program itself, which has to run for that. */
export function needsProgram({
  who,
  request,
  connect,
  blocked,
  tray,
  notice,
  restart,
  account,
}: Happening): boolean {
  return !who && Boolean(request || connect || blocked || tray || notice || restart || account);
}

export function readRecordedDay(path: string): RecordedDay {
  const parsed = recordedDay.safeParse(JSON.parse(readFileSync(path, 'utf8')));
  if (!parsed.success) throw new Error(`${path} is no recorded day:\n${z.prettifyError(parsed.error)}`);
  return parsed.data;
}

/** A day that tells no end is over with what happens last. */
function inOrder(events: readonly z.infer<typeof event>[]) {
  const sorted = [...events].sort((a, b) => a.at - b.at);
  const overAt = Math.max(...sorted.map(({ at, visit }) => at + (visit?.seconds ?? 0) * SECOND_MS));
  return sorted.some(({ end }) => end) ? sorted : [...sorted, { at: overAt, end: true as const }];
}

function durationMs(text: string): number {
  const [hours, minutes, seconds] = text.split(':').map(Number);
  return ((hours * 60 + minutes) * 60 + seconds) * SECOND_MS;
}

import {
  activeSecondsOf,
  DESKTOP_DEFAULTS,
  dayKeysBetween,
  groupBy,
  HELD_DAYS,
  sumOf,
} from '@workmosaic/shared';
import type { AnswerOf, ArgumentsOf, RequestChannel } from '../../bridge/channels.ts';
import { type BridgeTransport, createDesktopApi } from '../../bridge/createDesktopApi.ts';
import { addLocalDays, hostDateKey } from '../time/index.ts';
import {
  SAMPLE_USER,
  sampleBlocks,
  sampleDone,
  sampleLiveRow,
  sampleRows,
  sampleSpans,
} from './sampleDays.ts';

export type StandInState = 'empty' | 'ordinary' | 'full' | 'broken' | 'signed-out' | 'new';

type Answers = { [C in RequestChannel]?: AnswerOf<C> | ((...args: ArgumentsOf<C>) => AnswerOf<C>) };
/** Tests also play a background process that answers too little, too late or nonsense. */
type Overrides = Partial<Record<RequestChannel, unknown>>;

/** Read by every screen; a broken background process fails them all. */
const READS: readonly RequestChannel[] = [
  'stats:getSnapshot',
  'stats:fetchRange',
  'stats:getBlockHistory',
  'stats:getDayBlocks',
  'tasks:getLive',
  'tasks:runsForRange',
  'spans:getForBlock',
  'spans:getForDay',
  'done:getDayEntries',
  'done:getRangeEntries',
  'profile:get',
];

/** Answers the pages' requests without a background process, so that any screen can be drawn in any state. */
export function createStandIn(state: StandInState, overrides: Overrides = {}) {
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const answers = { ...answersFor(state), ...overrides };
  const calls: [channel: string, ...args: unknown[]][] = [];

  const transport: BridgeTransport = {
    platform: 'darwin',
    async invoke(channel, ...args) {
      calls.push([channel, ...args]);
      const answer = answers[channel as RequestChannel];
      return typeof answer === 'function' ? (answer as (...args: unknown[]) => unknown)(...args) : answer;
    },
    send: (channel, ...args) => void calls.push([channel, ...args]),
    on(channel, listener) {
      const known = listeners.get(channel) ?? new Set();
      listeners.set(channel, known.add(listener));
      return () => known.delete(listener);
    },
  };
  return {
    api: createDesktopApi(transport),
    calls,
    /** From now on these requests are answered so. */
    answer: (changed: Overrides) => void Object.assign(answers, changed),
    push: (channel: string, payload?: unknown) => {
      for (const listener of [...(listeners.get(channel) ?? [])]) listener(payload);
    },
  };
}

function answersFor(state: StandInState): Answers {
  const user = state === 'signed-out' ? null : SAMPLE_USER;
  const hasWork = state === 'ordinary' || state === 'full';
  const rows = hasWork ? sampleRows(HELD_DAYS + 60, state === 'full' ? 'crowded' : 'ordinary') : [];
  const heldSince = addLocalDays(new Date(), -HELD_DAYS).toISOString();
  const rowsByDay = groupBy(rows, ({ local_date }) => local_date);
  /** By their day or window. Made up once: the work of the pages is measured, not this. */
  const spans = new Map<string, ReturnType<typeof sampleSpans>>();
  const isToday = (day: string) => day === hostDateKey(new Date());
  const isOver = (day: string) => hasWork && day < hostDateKey(new Date());
  const liveRow = () => (state === 'ordinary' ? sampleLiveRow(rows) : null);
  const withLive = (stored = rows) => [...stored, liveRow()].filter((row) => row !== null);
  const fail = () => Promise.reject(new Error('The store could not be read'));
  return {
    'settings:get': DESKTOP_DEFAULTS,
    'settings:update': (changes) => ({ ...DESKTOP_DEFAULTS, ...changes }),
    'settings:isOnboardingCompleted': state !== 'new',
    'theme:getSystemPrefersDark': true,
    'app:getDataFolder': '/Users/ada/Library/Application Support/Workmosaic',
    'auth:isAuthenticated': Boolean(user),
    'auth:getCurrentUser': user,
    'auth:getSession': user && { user, access_token: 'sample', refresh_token: null },
    'auth:isSessionDead': false,
    'teams:isLocalOwner': { success: true, isOwner: false },
    'tracking:getState': { stopped: false, paused_until: null },
    'break:getStatus': { isOnBreak: false },
    'productTour:shouldShow': false,
    'whatsNew:shouldShow': { show: false, version: '0.1.0' },
    'stats:getSnapshot': {
      blockEvents: [],
      taskEvents: rows.filter(({ occurred_at }) => occurred_at >= heldSince).toReversed(),
      unblockDays: [],
      lifetimeCount: 0,
      isPrimed: true,
      userId: user?.id ?? null,
    },
    'stats:fetchRange': ({ from, to, blocksOnly }) => ({
      blockEvents: [],
      taskEvents: blocksOnly
        ? []
        : rows.filter(({ occurred_at }) => occurred_at >= from && occurred_at < to).toReversed(),
      unblockDays: [],
      error: null,
    }),
    'stats:getBlockHistory': {
      blockEvents: [],
      unblockDays: [],
      lifetimeCount: 0,
      userId: user?.id ?? null,
    },
    'stats:getDayBlocks': (day) => ({
      rows: hasWork && isToday(day) ? sampleBlocks(day) : [],
      unblockDay: null,
      error: null,
    }),
    'tasks:getLive': () => ({ liveBlock: liveRow(), unnamedVisit: null, waitingWork: [] }),
    'tasks:runsForRange': { days: {}, edits: {}, bandMinActiveSec: 300 },
    'tasks:rename': { success: true, changed: 1 },
    'spans:getForBlock': ({ from, to }) => {
      const window = `${from} ${to}`;
      const known = spans.get(window) ?? sampleSpans(withLive(), from, to);
      spans.set(window, known);
      return { spans: known };
    },
    'spans:getForDay': (day) => {
      const stored = rowsByDay.get(day) ?? [];
      const live = withLive([]).filter(({ local_date }) => local_date === day);
      const known = spans.get(day) ?? sampleSpans(stored, 0, Number.POSITIVE_INFINITY);
      spans.set(day, known);
      return {
        spans: [...known, ...sampleSpans(live, 0, Number.POSITIVE_INFINITY)],
        activeSeconds: sumOf([...stored, ...live], activeSecondsOf),
      };
    },
    'done:getDayEntries': (day) => ({ entries: isOver(day) ? sampleDone(day) : [], pending: [] }),
    'done:getRangeEntries': ({ fromDate, toDate }) => ({
      entries: dayKeysBetween(fromDate, toDate).flatMap((day) => (isOver(day) ? sampleDone(day) : [])),
      pending: [],
    }),
    'taskExport:range': { success: true, blocks: 8 },
    'workItems:linksForRange': { success: true, links: [] },
    'profile:get': {
      entries: [],
      canUndo: false,
      pending: hasWork
        ? [
            {
              id: 'question',
              op: 'add',
              kind: 'workstream',
              question: 'Is “Payment retries” one of your regular projects?',
              evidence: { hours: 11.5, days: 4 },
            },
          ]
        : [],
    },
    ...(state === 'broken' && Object.fromEntries(READS.map((channel) => [channel, fail]))),
  };
}

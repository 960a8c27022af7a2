import { type DayRange, groupBy, ONE_DAY_MS } from '@workmosaic/shared';
import { z } from 'zod';
import type {
  DayRun,
  DayVisits,
  LiveRow,
  RunsForRange,
  SpanView,
  UnnamedVisit,
} from '../bridge/channels/timeline.ts';
import { registerHandlers } from '../bridge/handlers.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import type { Slots } from '../utils/slots.ts';
import { calendarRuns, RUN_BAND_MIN_ACTIVE_SEC, RUNS_RANGE_MAX_DAYS, toDayRun } from './collapseToRuns.ts';
import { dayAsItStands, type RecordedNow, visitsBetween, windowAround } from './dayVisits.ts';
import { DayRunsMemo } from './runsCache.ts';
import { type Account, signedInUser } from './signedInUser.ts';
import type { Span, SpanStore } from './spanStore.ts';
import type { TaskEventStore } from './taskEventStore.ts';

type TimelineChannel = 'tasks:getLive' | 'tasks:runsForRange' | 'spans:getForBlock' | 'spans:getForDay';

type SpanReader = Pick<SpanStore, 'warm' | 'readAttributions' | 'spansInWindow'>;

export interface TimelineHandlerDeps {
  getSpanStore(): SpanReader | null;
  getLiveBlock(): LiveRow | null;
  /** The visit that is going on, with the session that it continues. */
  getOpenVisit(): Span | null;
  getUnnamedVisit(): UnnamedVisit | null;
  getWaitingWork(): readonly UnnamedVisit[];
  dayOfWork: RecordedNow['dayOfWork'];
  services: Slots<{
    taskEventStore: Pick<
      TaskEventStore,
      'selectLocalDateRange' | 'selectTail' | 'getWatermark' | 'getDayEdits'
    >;
    authManager: Pick<Account, 'getSession'>;
  }>;
}

const RunDays = z.object({ fromDate: z.iso.date(), toDate: z.iso.date() }).refine(({ fromDate, toDate }) => {
  const days = (Date.parse(toDate) - Date.parse(fromDate)) / ONE_DAY_MS + 1;
  return days >= 1 && days <= RUNS_RANGE_MAX_DAYS;
});
const Window = z.object({ from: z.number(), to: z.number(), userId: z.string().optional() });

const noVisits = (): DayVisits => ({ activeSeconds: 0, spans: [] });
const noRuns = (): RunsForRange => ({ days: {}, edits: {}, bandMinActiveSec: RUN_BAND_MIN_ACTIVE_SEC });

export function registerTimelineHandlers(registry: ChannelRegistry, deps: TimelineHandlerDeps) {
  const runsOfDays = new DayRunsMemo<DayRun[]>();
  return registerHandlers<TimelineChannel, unknown>(registry, {
    'tasks:getLive': () => ({
      liveBlock: orNull(deps.getLiveBlock),
      unnamedVisit: orNull(deps.getUnnamedVisit),
      waitingWork: orNull(deps.getWaitingWork) ?? [],
    }),
    'tasks:runsForRange': {
      args: [RunDays],
      refuse: noRuns,
      handle: (_sender, range) => readRuns(deps, runsOfDays, range),
    },
    'spans:getForBlock': {
      args: [Window],
      refuse: () => ({ spans: [] }),
      handle: async (_sender, window) => ({ spans: await readSpans(deps, window) }),
    },
    'spans:getForDay': {
      args: [z.iso.date()],
      refuse: noVisits,
      handle: (_sender, localDate) => readDay(deps, localDate),
    },
  });
}

function orNull<Answer>(read: () => Answer | null): Answer | null {
  try {
    return read();
  } catch {
    return null;
  }
}

// Runs

function readRuns(
  { services }: TimelineHandlerDeps,
  runsOfDays: DayRunsMemo<DayRun[]>,
  days: DayRange,
): RunsForRange {
  const answer = noRuns();
  const store = services.taskEventStore;
  const userId = signedInUser(services.authManager)?.id;
  if (!store || !userId) return answer;
  try {
    const { data: rows } = store.selectLocalDateRange({ userId, ...days });
    if (rows.length === 0) return answer;
    for (const [day, dayRows] of groupBy(rows, ({ local_date }) => local_date)) {
      if (!day) continue;
      try {
        answer.days[day] = runsOfDays.resolve(`solo:${userId}:${day}`, dayRows, () =>
          calendarRuns(dayRows).runs.map(toDayRun),
        );
      } catch (error) {
        console.error(`[runsForRange] collapse failed for ${day}:`, error);
      }
    }
    answer.edits = Object.fromEntries(store.getDayEdits({ userId, ...days }));
    return answer;
  } catch (error) {
    console.error('[runsForRange] failed:', error);
    return noRuns();
  }
}

// Spans

async function readSpans(
  deps: TimelineHandlerDeps,
  { from, to, userId }: z.infer<typeof Window>,
): Promise<SpanView[]> {
  const spanStore = deps.getSpanStore();
  if (!spanStore) return [];
  // A ledger of years must not be parsed while the pages wait.
  await spanStore.warm({ fromMs: from, toMs: to });
  const signedIn = signedInUser(deps.services.authManager)?.id;
  if (!signedIn || (userId && userId !== signedIn)) return [];
  const openVisit = orNull(deps.getOpenVisit);
  return visitsBetween({ spanStore, openVisit, userId: signedIn }, { fromMs: from, toMs: to }).map(
    toSpanView,
  );
}

async function readDay(deps: TimelineHandlerDeps, localDate: string): Promise<DayVisits> {
  const [spanStore, taskEventStore] = [deps.getSpanStore(), deps.services.taskEventStore];
  if (!spanStore || !taskEventStore) return noVisits();
  await spanStore.warm(windowAround(localDate));
  const userId = signedInUser(deps.services.authManager)?.id;
  if (!userId) return noVisits();
  const [live, openVisit] = [orNull(deps.getLiveBlock), orNull(deps.getOpenVisit)];
  const { dayOfWork } = deps;
  const day = dayAsItStands({ userId, taskEventStore, spanStore, live, openVisit, dayOfWork }, localDate);
  return { activeSeconds: day.activeSeconds, spans: day.spans.map(toSpanView) };
}

/** Titles and texts were captured for the background process alone. */
function toSpanView(span: Span): SpanView {
  return {
    span_id: span.span_id,
    surface_type: span.surface_type,
    surface_identity: span.surface_identity,
    app: span.app,
    first_opened_at: span.first_opened_at,
    last_active_at: span.last_active_at,
    active_seconds: span.active_seconds,
    media_active_seconds: span.media_active_seconds ?? 0,
    session_id: span.session_id,
  };
}

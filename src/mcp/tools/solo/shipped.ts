import {
  type DayRange,
  dayKeyInZone,
  groupBy,
  markdownLine,
  markdownText,
  ONE_MINUTE_MS,
  orElse,
  shiftDateKey,
} from '@workmosaic/shared';
import { hydrateOutcome, type OutcomeRecord, type OutcomeRow } from '../../../outcomes/index.ts';
import { rowDays, stripInvisible } from '../../../stats/index.ts';
import { fmtMinutes, fmtMonthDay, fmtTime, paragraphs } from '../format.ts';
import { IN_RANGE } from '../range.ts';
import { selectRows } from '../sources.ts';
import type { SoloCall } from './soloStores.ts';

const OUTCOMES_PREAMBLE =
  'Times here are OBSERVED, not measured cost: coding-flagged attention seen in the window before a push, never a claim about how long the work took. "unknown" means the window could not be measured - work done on another machine, before tracking existed, or while tracking was off - and never that it took no time. Windows on different repositories overlap, so these times must not be summed.';

/**
 * An empty text, or one with a line feed before it and two after it. It holds no totals, because the windows before two
 * pushes can overlap.
 */
export function outcomesSection(call: SoloCall, range: DayRange): string {
  const days = [...groupBy(readOutcomes(call, range), (push) => push.local_date)];
  if (days.length === 0) return '';
  const texts = days.map(([day, pushes]) =>
    paragraphs(
      days.length > 1 && `**${day}**`,
      pushes.flatMap((push) => pushLines(push, call.tz)),
    ),
  );
  return `\n${paragraphs('## Shipped', OUTCOMES_PREAMBLE, ...texts)}\n\n`;
}

/** On the day of the row during which each push was made, as in the lists of finished work, or else on its own. */
function readOutcomes({ outcomes, db, userId }: SoloCall, { fromDate, toDate }: DayRange): OutcomeRecord[] {
  const pushes = outcomes();
  if (!pushes) return [];
  const around = { userId, fromDate: shiftDateKey(fromDate, -1), toDate: shiftDateKey(toDate, 1) };
  const ofDays = `WHERE user_id = @userId AND ${IN_RANGE}`;
  return orElse(() => {
    const dayOf = rowDays(selectRows(db, `SELECT * FROM task_events ${ofDays}`, around));
    return selectRows<OutcomeRow>(pushes, `SELECT * FROM work_outcomes ${ofDays} ORDER BY pushed_at`, around)
      .map(hydrateOutcome)
      .map((push) => ({ ...push, local_date: dayOf({ last_active_at: push.pushed_at }) ?? push.local_date }))
      .filter(({ local_date }) => local_date >= fromDate && local_date <= toDate);
  }, []);
}

function pushLines(push: OutcomeRecord, tz: string): string[] {
  const place = `${push.owner ? `${push.owner}/` : ''}${push.repo.split('/').at(-1)} [${push.ref}]`;
  const parts = [
    fmtTime(push.pushed_at, tz),
    markdownText(place),
    fmtAuthoredSpan(push, tz),
    outcomeSignal(push),
  ];
  const subjects = push.commits.map(
    ({ subject }) => `  - ${markdownLine(stripInvisible(subject)) || 'Untitled commit'}`,
  );
  return [`- ${parts.filter(Boolean).join(' · ')}`, ...subjects];
}

function fmtAuthoredSpan({ commits, pushed_at }: OutcomeRecord, tz: string): string {
  // A commit can claim any date, even one that no calendar has.
  const times = commits
    .map(({ authored_at }) => authored_at)
    .filter((ms) => Number.isFinite(ms) && new Date(ms).getUTCFullYear() <= 9999);
  if (times.length === 0) return '';
  const ends = [Math.min(...times), Math.max(...times)].map((ms) =>
    dayKeyInZone(ms, tz) === dayKeyInZone(pushed_at, tz)
      ? fmtTime(ms, tz)
      : `${fmtMonthDay(ms, tz)} ${fmtTime(ms, tz)}`,
  );
  return `authored ${[...new Set(ends)].join('-')}`;
}

const wholeMinutes = (sec: number) => fmtMinutes(Math.round(sec / 60));
const fmtObserved = (sec: number) => (sec < 60 ? 'under a minute of' : `~${wholeMinutes(sec)}`);

function outcomeSignal({
  observed_coding_seconds: seconds,
  unjudged_seconds,
  bracket,
}: OutcomeRecord): string {
  if (seconds === null) return 'coding time unknown for this window';
  const windowMinutes = bracket ? Math.round((bracket.to - bracket.from) / ONE_MINUTE_MS) : 0;
  const window = windowMinutes > 0 ? ` in the ${fmtMinutes(windowMinutes)} before it` : '';
  const unjudged = unjudged_seconds >= 60 ? `, ${wholeMinutes(unjudged_seconds)} unjudged` : '';
  return `${fmtObserved(seconds)} coding observed${window}${unjudged}`;
}

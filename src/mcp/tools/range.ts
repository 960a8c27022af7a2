import { type DayRange, daysBetweenKeys, shiftDateKey } from '@workmosaic/shared';
import { isPresent, refusal, type ToolArguments } from './toolReply.ts';

const DATE_RE = /^\d{4}-\d{2}-\d{2}$/;

export interface RangeRule {
  /** How many days before `to` the range begins when `from` isn't given. */
  lookBackDays: number;
  capDays: number;
}

const TIMELINE_CAP_DAYS = 31;
const OVERVIEW_CAP_DAYS = 92;
const SEARCH_CAP_DAYS = 366;

export const TIMELINE_RANGE: RangeRule = { lookBackDays: 0, capDays: TIMELINE_CAP_DAYS };
export const OVERVIEW_RANGE: RangeRule = { lookBackDays: 6, capDays: OVERVIEW_CAP_DAYS };
export const SEARCH_RANGE: RangeRule = { lookBackDays: 0, capDays: SEARCH_CAP_DAYS };

function dayOf(args: ToolArguments, name: 'from' | 'to'): string | undefined {
  if (!isPresent(args[name])) return undefined;
  const day = String(args[name]);
  // `Date.parse` takes the 30th of February for a day in March, so the text is compared with the day that it gives.
  if (DATE_RE.test(day) && Number.isFinite(Date.parse(day)) && shiftDateKey(day, 0) === day) return day;
  throw refusal(`Invalid ${name} date "${day}". Use YYYY-MM-DD.`);
}

export function resolveRange(args: ToolArguments, today: string, rule: RangeRule): DayRange {
  const from = dayOf(args, 'from');
  const toDate = dayOf(args, 'to') ?? today;
  const fromDate = from ?? shiftDateKey(toDate, -rule.lookBackDays);
  if (fromDate > toDate) throw refusal(`from (${fromDate}) is after to (${toDate}).`);
  const days = daysBetweenKeys(fromDate, toDate) + 1;
  if (days > rule.capDays)
    throw refusal(`Range too large: ${days} days (max ${rule.capDays}). Narrow the range.`);
  return { fromDate, toDate };
}

export const isOneDay = ({ fromDate, toDate }: DayRange) => fromDate === toDate;

export const rangeTitle = (range: DayRange) =>
  isOneDay(range) ? range.fromDate : `${range.fromDate} to ${range.toDate}`;

/** An SQL condition. The statement is given the members of a `DayRange` as its named values. */
export const IN_RANGE = 'local_date BETWEEN @fromDate AND @toDate';

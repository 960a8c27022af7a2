import { ONE_DAY_MS } from '@workmosaic/shared';
import { z } from 'zod';

/** The content of `analytics.json`. Its days and hours are those of the computer's own clock. */

const count = z.number().catch(0);
const DayCounters = z.object({
  distractions: count,
  focusTime: count,
  focusScore: count,
  classifications: count,
});
const HourCounters = DayCounters.extend({ hour: count, date: z.string() });

/** Lists and tables from which a damaged record is left out, while the others stay. */
const listOf = <Item>(item: z.ZodType<Item>) =>
  z
    .array(item.nullable().catch(null))
    .catch([])
    .transform((items) => items.filter((each) => each !== null));

const tableOf = <Item>(item: z.ZodType<Item>) =>
  z
    .record(z.string(), item.nullable().catch(null))
    .catch({})
    .transform(
      (table) =>
        Object.fromEntries(Object.entries(table).filter(([, each]) => each !== null)) as Record<string, Item>,
    );

const History = z.object({
  distractions: listOf(z.looseObject({ appName: z.string(), timestamp: z.number() })),
  dailyStats: tableOf(DayCounters),
  hourlyStats: tableOf(HourCounters),
  weeklyStats: tableOf(z.unknown()),
  focusSessions: listOf(z.looseObject({ startTime: z.number(), duration: z.number() })),
  classifications: listOf(z.looseObject({ timestamp: z.number() })),
});

export type History = z.infer<typeof History>;
export type DayCounters = z.infer<typeof DayCounters>;

/** Whatever is missing or of the wrong kind reads as empty. */
export const historyFrom = (stored: unknown): History => History.safeParse(stored).data ?? History.parse({});

/** Tue Mar 03 2026 */
export const dayKeyOf = (instant: number | Date): string => new Date(instant).toDateString();

/** Two parts of one history, the older first. */
export function joinHistories(older: History, newer: History): History {
  const joined: History = {
    distractions: [...older.distractions, ...newer.distractions],
    classifications: [...older.classifications, ...newer.classifications],
    focusSessions: [...older.focusSessions, ...newer.focusSessions],
    dailyStats: { ...older.dailyStats },
    hourlyStats: { ...older.hourlyStats },
    weeklyStats: { ...older.weeklyStats, ...newer.weeklyStats },
  };
  for (const [day, counters] of Object.entries(newer.dailyStats))
    joined.dailyStats[day] = plus(joined.dailyStats[day], counters);
  for (const [key, { hour, date, ...counters }] of Object.entries(newer.hourlyStats))
    joined.hourlyStats[key] = { ...plus(joined.hourlyStats[key], counters), hour, date };
  return joined;
}

export const hourKeyOf = (dayKey: string, hour: number): string => `${dayKey}_${hour}`;

/** Adds to the counters of the instant's day and hour. */
export function addToCounters(history: History, atMs: number, added: Partial<DayCounters>): void {
  const [date, hour] = [dayKeyOf(atMs), new Date(atMs).getHours()];
  const hourKey = hourKeyOf(date, hour);
  history.dailyStats[date] = plus(history.dailyStats[date], added);
  history.hourlyStats[hourKey] = { ...plus(history.hourlyStats[hourKey], added), hour, date };
}

function plus(counters: DayCounters | undefined, added: Partial<DayCounters>): DayCounters {
  const sum = (key: keyof DayCounters) => (counters?.[key] ?? 0) + (added[key] ?? 0);
  const [distractions, classifications] = [sum('distractions'), sum('classifications')];
  const focusScore = classifications === 0 ? 100 : Math.round((1 - distractions / classifications) * 100);
  return { distractions, focusTime: sum('focusTime'), focusScore, classifications };
}

const newest = <Item>(items: Item[], most: number, timeOf: (item: Item) => number) =>
  items.length > most ? items.toSorted((a, b) => timeOf(a) - timeOf(b)).slice(-most) : items;

const since = <Item>(table: Record<string, Item>, sinceMs: number) =>
  Object.fromEntries(Object.entries(table).filter(([key]) => Date.parse(key.split('_')[0]) >= sinceMs));

/** Keeps the file small while the program runs. */
export const capped = (history: History, nowMs: number): History => ({
  ...history,
  distractions: newest(history.distractions, 500, ({ timestamp }) => timestamp),
  classifications: newest(history.classifications, 1000, ({ timestamp }) => timestamp),
  focusSessions: newest(history.focusSessions, 200, ({ startTime }) => startTime),
  hourlyStats: since(history.hourlyStats, nowMs - 7 * ONE_DAY_MS),
});

export function lastThirtyDays(history: History, nowMs: number): History {
  const sinceMs = nowMs - 30 * ONE_DAY_MS;
  return {
    ...history,
    distractions: history.distractions.filter(({ timestamp }) => timestamp >= sinceMs),
    focusSessions: history.focusSessions.filter(({ startTime }) => startTime >= sinceMs),
    dailyStats: since(history.dailyStats, sinceMs),
  };
}

import { daysIntoWeek, ONE_DAY_MS } from '@workmosaic/shared';
import { type DayCounters, dayKeyOf, type History, hourKeyOf } from './analyticsHistory.ts';

const RECENT_DISTRACTIONS = 10;
const TOP_APPS = 5;

/** The account's counters, which also hold what other devices and the extensions blocked. */
export interface SyncedCounters {
  blockedToday: number;
  focusScore: number;
}

const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);

/** The keys of consecutive calendar days, beginning `firstOffset` days after the instant's own. */
function dayKeys(instantMs: number, firstOffset: number, length: number): string[] {
  const from = new Date(instantMs);
  return Array.from({ length }, (_, index) =>
    dayKeyOf(new Date(from.getFullYear(), from.getMonth(), from.getDate() + firstOffset + index)),
  );
}

const weekOf = (instantMs: number) => dayKeys(instantMs, -daysIntoWeek(new Date(instantMs).getDay()), 7);

function weekSummary({ dailyStats }: History, instantMs: number) {
  const days = weekOf(instantMs).flatMap((key) => dailyStats[key] ?? []);
  const total = (key: keyof DayCounters) => sum(days.map((day) => day[key]));
  return {
    distractions: total('distractions'),
    focusTime: total('focusTime'),
    averageFocusScore: days.length === 0 ? 0 : Math.round(total('focusScore') / days.length),
    daysTracked: days.length,
  };
}

function trendRow(date: string, counters: DayCounters | undefined, period: 'hour' | 'day') {
  const { distractions = 0, focusScore = 0, focusTime = 0 } = counters ?? {};
  return distractions > 0 || focusScore > 0 || focusTime > 0
    ? [{ date, distractions, focusScore, focusTime, period }]
    : [];
}

function focusTrends({ dailyStats, hourlyStats }: History, period: string, nowMs: number) {
  if (period === 'day') {
    return Array.from({ length: 24 }).flatMap((_, hour) =>
      trendRow(`${hour}:00`, hourlyStats[hourKeyOf(dayKeyOf(nowMs), hour)], 'hour'),
    );
  }
  const length = period === 'month' ? 30 : period === '3days' ? 3 : null;
  const days = length === null ? weekOf(nowMs) : dayKeys(nowMs, 1 - length, length);
  return days.flatMap((key) => trendRow(key, dailyStats[key], 'day'));
}

/** Of the last seven days, newest first. */
const recentDistractions = ({ distractions }: History, nowMs: number) =>
  distractions
    .filter(({ timestamp }) => timestamp >= nowMs - 7 * ONE_DAY_MS)
    .sort((a, b) => b.timestamp - a.timestamp);

export function topDistractionApps(history: History, nowMs: number): { app: string; count: number }[] {
  const counts = new Map<string, number>();
  for (const { appName } of recentDistractions(history, nowMs))
    counts.set(appName, (counts.get(appName) ?? 0) + 1);
  return [...counts]
    .map(([app, count]) => ({ app, count }))
    .sort((a, b) => b.count - a.count)
    .slice(0, TOP_APPS);
}

export function summarize(history: History, synced: SyncedCounters, period: string, nowMs: number) {
  const todayKey = dayKeyOf(nowMs);
  const counted = history.dailyStats[todayKey] ?? { distractions: 0, focusTime: 0, focusScore: 0 };
  const { blockedToday, focusScore } = synced;
  const recordedToday = history.distractions.filter(({ date }) => date === todayKey).length;
  const topApps = topDistractionApps(history, nowMs);
  return {
    today: blockedToday > 0 ? { ...counted, distractions: blockedToday, focusScore } : counted,
    thisWeek: weekSummary(history, nowMs),
    lastWeek: weekSummary(history, nowMs - 7 * ONE_DAY_MS),
    recentDistractions: recentDistractions(history, nowMs).slice(0, RECENT_DISTRACTIONS),
    topDistractionApps: topApps,
    distractions: topApps,
    focusTrends: focusTrends(history, period, nowMs),
    totalDistractions: blockedToday || recordedToday || counted.distractions,
    totalFocusTime: sum(history.focusSessions.map(({ duration }) => duration)),
    averageFocusScore: focusScore,
  };
}

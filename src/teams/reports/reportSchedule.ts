/**
 * When a client report is due. Everything is wall clock in the report's zone, so a window across a clock change
 * lasts 23 or 25 hours. A day is given by its midnight in UTC, so that no clock change disturbs counting days.
 */
import {
  isTimeZone,
  listOf,
  ONE_DAY_MS,
  ONE_MINUTE_MS,
  wallClockInZone,
  zoneOffsetMinutes,
} from '@workmosaic/shared';
import type { ReportDefinition } from '../../bridge/channels/teams.ts';

/** Missed reports that are older stay unsent. */
export const CATCHUP_HORIZON_MS = 7 * ONE_DAY_MS;
const MAX_WALK_DAYS = 60;
/** A week, and the days on which a clock change may push a send over midnight. */
const MAX_AHEAD_DAYS = 9;
const SEND_TIME_RE = /^([01]?\d|2[0-3]):([0-5]\d)$/;
const MONDAY_TO_FRIDAY = [1, 2, 3, 4, 5];

export type Scheduled = Partial<
  Pick<ReportDefinition, 'cadence' | 'weekdays' | 'send_time' | 'tz' | 'enabled'>
>;
type Instant = string | number | null | undefined;

export interface ReportWindow {
  startMs: number;
  endMs: number;
}

export const parseMs = (instant: Instant): number =>
  typeof instant === 'number' ? instant : Date.parse(instant ?? '');

/** What the zone's clocks and calendars show at an instant. */
export function zonedParts(ms: number, tz: string) {
  const wall = wallClockInZone(ms, tz);
  const [y, m, d] = [wall.getUTCFullYear(), wall.getUTCMonth() + 1, wall.getUTCDate()];
  const [hh, mm, ss] = [wall.getUTCHours(), wall.getUTCMinutes(), wall.getUTCSeconds()];
  return { y, m, d, hh, mm, ss, day: Date.UTC(y, m - 1, d), weekday: wall.getUTCDay() };
}

/** The instant of a wall-clock time: the first of two when clocks go back; 3:30 for a 2:30 that is skipped. */
export function wallToMs(day: number, hh: number, mm: number, tz: string): number {
  const wallMs = day + (hh * 60 + mm) * ONE_MINUTE_MS;
  const withOffsetAt = (ms: number) => wallMs - zoneOffsetMinutes(ms, tz) * ONE_MINUTE_MS;
  const [before, after] = [withOffsetAt(wallMs - ONE_DAY_MS), withOffsetAt(wallMs + ONE_DAY_MS)];
  return [before, after].find((ms) => withOffsetAt(ms) === ms) ?? before;
}

export function sendDays({ cadence, weekdays }: Scheduled): Set<number> {
  const days = listOf(weekdays).filter((day) => Number.isInteger(day) && day >= 0 && day <= 6);
  if (cadence === 'weekly') return new Set(days.slice(0, 1));
  return new Set(days.length > 0 ? days : MONDAY_TO_FRIDAY);
}

/** Null for an unusable schedule. The backend accepts a few time zones that this computer may not know. */
function scheduleOf(report: Scheduled) {
  const time = SEND_TIME_RE.exec(report.send_time ?? '');
  const [days, tz] = [sendDays(report), report.tz];
  return time && days.size > 0 && isTimeZone(tz)
    ? { hh: Number(time[1]), mm: Number(time[2]), days, tz }
    : null;
}

export const hasSchedule = (report: Scheduled): boolean => scheduleOf(report) !== null;

/** The send instants of `dayCount` days, the day of `fromMs` first; a negative count goes back in time. */
function* sendInstants(report: Scheduled, fromMs: number, dayCount: number): Generator<number> {
  const schedule = scheduleOf(report);
  if (!schedule) return;
  const { hh, mm, days, tz } = schedule;
  const today = zonedParts(fromMs, tz).day;
  for (let step = 0; step < Math.abs(dayCount); step++) {
    const day = today + Math.sign(dayCount) * step * ONE_DAY_MS;
    if (days.has(new Date(day).getUTCDay())) yield wallToMs(day, hh, mm, tz);
  }
}

/** The send instants at or before `atMs`, newest first. */
function* sendInstantsBefore(report: Scheduled, atMs: number): Generator<number> {
  for (const ms of sendInstants(report, atMs, -MAX_WALK_DAYS)) if (ms <= atMs) yield ms;
}

function nextSendAfter(report: Scheduled, atMs: number): number | null {
  for (const ms of sendInstants(report, atMs, MAX_AHEAD_DAYS)) if (ms > atMs) return ms;
  return null;
}

/** The windows to send, oldest first. What a delivered window covered isn't sent again, even on a changed schedule. */
export function dueWindows({
  report,
  nowMs,
  lastPeriodEnd,
  enabledAt,
  horizonMs = CATCHUP_HORIZON_MS,
}: {
  report: Scheduled;
  nowMs: number;
  lastPeriodEnd?: Instant;
  enabledAt?: Instant;
  horizonMs?: number;
}): ReportWindow[] {
  const [lastEndMs, enabledMs] = [lastPeriodEnd, enabledAt].map((instant) => parseMs(instant) || 0);
  const floorMs = Math.max(nowMs - horizonMs, lastEndMs, enabledMs);
  const windows: ReportWindow[] = [];
  let endMs: number | null = null;
  for (const sendMs of sendInstantsBefore(report, nowMs)) {
    if (endMs !== null) windows.unshift({ startMs: sendMs, endMs });
    if (sendMs <= floorMs) break;
    endMs = sendMs;
  }
  const [first] = windows;
  if (!first) return windows;
  // However long no computer was there to send them: reports go on from the last one. After a pause they begin anew.
  const [startMs = first.startMs] =
    enabledMs > lastEndMs ? sendInstantsBefore(report, enabledMs) : [lastEndMs || first.startMs];
  // The send time may have been moved by some hours during the pause.
  first.startMs = lastEndMs > startMs - ONE_DAY_MS ? lastEndMs : startMs;
  return windows;
}

/**
 * The window of a preview and of a "Send now": that of a report which goes out today, be it sent already or not. It ends
 * with yesterday, for what got done is known only of ended days. One that was never saved is of yesterday alone, or of
 * seven days.
 */
export function previewWindow(
  report: Scheduled & { enabled_at?: Instant; last_period_end?: Instant },
  nowMs: number,
): ReportWindow | null {
  const { cadence, tz, enabled, enabled_at, last_period_end } = report;
  if (!isTimeZone(tz)) return null;
  const { day, weekday } = zonedParts(nowMs, tz);
  const todayMs = wallToMs(day, 0, 0, tz);
  const lastMs = parseMs(last_period_end);
  const goesOn = enabled !== false && lastMs < todayMs && !(parseMs(enabled_at) > lastMs);
  const sendsBefore = enabled_at === undefined ? [(weekday + 6) % 7] : sendDays(report);
  const weekdays = cadence === 'weekly' ? [weekday] : [...sendsBefore, weekday];
  const windows = dueWindows({
    report: { ...report, weekdays, send_time: '00:00' },
    nowMs: todayMs,
    lastPeriodEnd: goesOn ? lastMs : null,
  });
  return windows.at(-1) ?? null;
}

export function nextDueMs(reports: readonly Scheduled[], nowMs: number): number | null {
  const instants = reports
    .filter(({ enabled }) => enabled !== false)
    .flatMap((report) => nextSendAfter(report, nowMs) ?? []);
  return instants.length > 0 ? Math.min(...instants) : null;
}

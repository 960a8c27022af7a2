import { type DayRange, dayKeyInZone, isTimeZone, ONE_DAY_MS, shiftDateKey } from '@workmosaic/shared';
import type { TeamBlockRow } from '../../bridge/channels/teams.ts';
import { desktopApi } from '../desktopApi.ts';
import { todayDateKey } from '../time/index.ts';

export function lastSevenDaysRange(): DayRange {
  const today = todayDateKey();
  return { fromDate: shiftDateKey(today, -6), toDate: today };
}

/**
 * A team's blocks of the last seven days, also day by day, with today's last. Each member has a calendar of their own:
 * some are in tomorrow already, others still in yesterday.
 */
export async function readLastSevenDays(teamId: string | undefined) {
  const { fromDate, toDate } = lastSevenDaysRange();
  const range = { fromDate: shiftDateKey(fromDate, -1), toDate: shiftDateKey(toDate, 1) };
  const answer = await desktopApi()?.teams.getTeamRange({ teamId, ...range });
  if (!answer?.success) return answer;
  const daysAgo = dayCounter(toDate);
  const days: TeamBlockRow[][] = Array.from({ length: 7 }, () => []);
  for (const block of answer.blocks) days[6 - daysAgo(block)]?.push(block);
  return { ...answer, blocks: days.flat(), days };
}

/** Tells how many days ago a block was where its member is. */
function dayCounter(todayHere: string) {
  const todays = new Map<string | null, number>();
  return ({ tz, local_date }: Pick<TeamBlockRow, 'tz' | 'local_date'>): number => {
    const todayMs = todays.get(tz) ?? Date.parse(isTimeZone(tz) ? dayKeyInZone(Date.now(), tz) : todayHere);
    todays.set(tz, todayMs);
    return (todayMs - Date.parse(local_date)) / ONE_DAY_MS;
  };
}

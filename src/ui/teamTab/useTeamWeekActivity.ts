import { dayKeysBetween } from '@workmosaic/shared';
import { desktopApi } from '../desktopApi.ts';
import { lastSevenDaysRange, memberActiveSeconds } from '../teams/index.ts';
import { useRequest } from '../useRequest.ts';

/** By member, the active seconds of the last seven days, today last. Empty while nothing is known. */
export function useTeamWeekActivity(teamId: string): ReadonlyMap<string, number[]> | undefined {
  return useRequest(teamId, async () => {
    const range = lastSevenDaysRange();
    const days = dayKeysBetween(range.fromDate, range.toDate);
    const answer = await desktopApi()?.teams.getTeamRange({ teamId, ...range });
    const activity = new Map<string, number[]>();
    for (const block of answer?.success ? answer.blocks : []) {
      const day = days.indexOf(block.local_date);
      if (day < 0) continue;
      const week = activity.get(block.member_user_id) ?? days.map(() => 0);
      week[day] += memberActiveSeconds(block);
      activity.set(block.member_user_id, week);
    }
    return activity;
  }).answer;
}

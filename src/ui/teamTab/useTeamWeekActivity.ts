import { memberActiveSeconds, readLastSevenDays } from '../teams/index.ts';
import { useToday } from '../timeline/index.ts';
import { useRequest } from '../useRequest.ts';

/** By member, the active seconds of the last seven days, today last. Empty while nothing is known. */
export function useTeamWeekActivity(teamId: string): ReadonlyMap<string, number[]> | undefined {
  const read = async () => {
    const answer = await readLastSevenDays(teamId);
    const activity = new Map<string, number[]>();
    if (!answer?.success) return activity;
    for (const [day, blocks] of answer.days.entries()) {
      for (const block of blocks) {
        const week = activity.get(block.member_user_id) ?? answer.days.map(() => 0);
        week[day] += memberActiveSeconds(block);
        activity.set(block.member_user_id, week);
      }
    }
    return activity;
  };
  return useRequest(teamId, read, { refreshKey: useToday() }).answer;
}

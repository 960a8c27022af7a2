import { useMemo } from 'react';
import { memberActiveSeconds, readLastSevenDays, useKeptRequest } from '../teams/index.ts';
import { useToday } from '../timeline/index.ts';

/** By member, the active seconds of the last seven days, today last. Empty while nothing is known. */
export function useTeamWeekActivity(teamId: string): ReadonlyMap<string, number[]> {
  const { answer } = useKeptRequest(teamId, () => readLastSevenDays(teamId), {
    refreshKey: useToday(),
    onFocus: true,
  });
  return useMemo(() => {
    const activity = new Map<string, number[]>();
    for (const [day, blocks] of answer?.days.entries() ?? []) {
      for (const block of blocks) {
        const week = activity.get(block.member_user_id) ?? [0, 0, 0, 0, 0, 0, 0];
        week[day] += memberActiveSeconds(block);
        activity.set(block.member_user_id, week);
      }
    }
    return activity;
  }, [answer]);
}

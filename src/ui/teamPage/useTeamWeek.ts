import { useCallback, useEffect, useMemo, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import { onNewLook } from '../onNewLook.ts';
import { useTeamOwnerState } from '../state/index.ts';
import { lastSevenDaysRange, readLastSevenDays, useKeptRequest } from '../teams/index.ts';
import { useToday } from '../timeline/index.ts';

/** The team's last seven days as this computer holds them. */
export function useTeamWeek(teamId: string | undefined) {
  const refreshTeams = useTeamOwnerState().refresh;
  const today = useToday();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the range ends with today
  const range = useMemo(lastSevenDaysRange, [today]);
  /** Counts the times at which the store may have changed. */
  const [revision, setRevision] = useState(0);
  const [isRefreshing, setRefreshing] = useState(false);
  const week = useKeptRequest(`${teamId} ${range.toDate}`, () => readLastSevenDays(teamId), {
    onFocus: true,
  });

  const readAgain = useCallback(() => setRevision((count) => count + 1), []);
  useEffect(() => onNewLook(readAgain), [readAgain]);

  /** Fetches the newest days from the relay, then reads the store again. Never fails. */
  const refresh = async () => {
    setRefreshing(true);
    await desktopApi()
      ?.teams.kickIngest()
      .catch(() => undefined);
    readAgain();
    await Promise.all([week.refresh(), refreshTeams()]);
    setRefreshing(false);
  };

  return { data: week.answer, failed: week.failed, range, revision, refresh, isRefreshing };
}

export type TeamWeek = ReturnType<typeof useTeamWeek>;

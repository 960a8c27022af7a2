import { useCallback, useEffect, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import { useTeamOwnerState } from '../state/index.ts';
import { lastSevenDaysRange, readLastSevenDays, useKeptRequest } from '../teams/index.ts';

/** The team's last seven days as this computer holds them, read again whenever the window gets the focus. */
export function useTeamWeek(teamId: string | undefined) {
  const refreshTeams = useTeamOwnerState().refresh;
  const [range, setRange] = useState(lastSevenDaysRange);
  /** Counts the times at which the store may have changed. */
  const [revision, setRevision] = useState(0);
  const [isRefreshing, setRefreshing] = useState(false);
  const week = useKeptRequest(`${teamId} ${range.toDate}`, () => readLastSevenDays(teamId), {
    onFocus: true,
  });

  const followToday = useCallback(() => {
    const now = lastSevenDaysRange();
    setRange((shown) => (shown.toDate === now.toDate ? shown : now));
    setRevision((count) => count + 1);
  }, []);
  useEffect(() => {
    window.addEventListener('focus', followToday);
    return () => window.removeEventListener('focus', followToday);
  }, [followToday]);

  /** Fetches the newest days from the relay, then reads the store again. Never fails. */
  const refresh = async () => {
    setRefreshing(true);
    await desktopApi()
      ?.teams.kickIngest()
      .catch(() => undefined);
    followToday();
    await Promise.all([week.refresh(), refreshTeams()]);
    setRefreshing(false);
  };

  return { data: week.answer, failed: week.failed, range, revision, refresh, isRefreshing };
}

export type TeamWeek = ReturnType<typeof useTeamWeek>;

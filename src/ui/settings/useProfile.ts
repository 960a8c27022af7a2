import { useMemo } from 'react';
import type { ProfileView } from '../../bridge/channels/finishedDays.ts';
import { desktopApi } from '../desktopApi.ts';
import { useAuthState } from '../state/index.ts';
import { useRequest } from '../useRequest.ts';

const EMPTY: ProfileView = { entries: [], pending: [], canUndo: false };

/** The learned profile, with its open questions. */
export function useProfile(): ProfileView & {
  failed: boolean;
  loading: boolean;
  refresh: () => Promise<void>;
} {
  const subject = `profile of ${useAuthState().user?.id}`;
  const { answer, failed, loading, refresh } = useRequest(subject, () => desktopApi()?.profile.get(), {
    onPush: (refresh) => desktopApi()?.profile.onChanged(refresh),
    remembers: true,
  });
  return useMemo(
    () => ({ ...EMPTY, ...answer, failed, loading, refresh }),
    [answer, failed, loading, refresh],
  );
}

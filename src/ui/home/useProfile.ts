import { useMemo } from 'react';
import { desktopApi } from '../desktopApi.ts';
import { useRequest } from '../useRequest.ts';

export interface ProfileEntry {
  id: string;
  kind: string;
  name: string;
  text: string;
}

/** A change of the learned profile that waits for the person's word. */
export interface ProfileQuestion {
  id: string;
  op: 'add' | 'edit' | 'merge' | 'retire';
  kind: string;
  question: string;
  evidence?: { hours: number; days: number; where?: string; lastSeen?: string } | null;
  lastSeen?: string | null;
}

interface ProfileView {
  entries: ProfileEntry[];
  pending: ProfileQuestion[];
  canUndo: boolean;
}

const EMPTY: ProfileView = { entries: [], pending: [], canUndo: false };

/** What the program learned about the person's work, and what it wants to know. */
export function useProfile(): ProfileView & { refresh: () => Promise<void> } {
  const { answer, refresh } = useRequest('profile', () => desktopApi()?.profile.get(), {
    onPush: (refresh) => desktopApi()?.profile.onChanged(refresh),
  });
  return useMemo(
    () => ({ ...EMPTY, ...(answer as Partial<ProfileView> | null), refresh }),
    [answer, refresh],
  );
}

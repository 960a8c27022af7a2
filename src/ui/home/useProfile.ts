import { useCallback, useEffect, useMemo, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';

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
  const [view, setView] = useState(EMPTY);
  const refresh = useCallback(async () => {
    try {
      const answer = (await desktopApi()?.profile.get()) as Partial<ProfileView> | null | undefined;
      setView({ ...EMPTY, ...answer });
    } catch (error) {
      console.error('[useProfile] get failed:', error);
    }
  }, []);
  useEffect(() => {
    void refresh();
    return desktopApi()?.profile.onChanged(() => void refresh());
  }, [refresh]);
  return useMemo(() => ({ ...view, refresh }), [view, refresh]);
}

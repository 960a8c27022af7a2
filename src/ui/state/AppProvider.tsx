import { createContext, type ReactNode, useContext, useMemo } from 'react';
import { useAnalytics } from './useAnalytics.ts';
import { useAppLists } from './useAppLists.ts';
import { useAuth } from './useAuth.ts';
import { useBlocker } from './useBlocker.ts';
import { usePersonalization } from './usePersonalization.ts';
import { useSchedules } from './useSchedules.ts';
import { useSettings } from './useSettings.ts';
import { useTaskEvents } from './useTaskEvents.ts';
import { useTeamOwner } from './useTeamOwner.ts';

function useAppState() {
  const settings = useSettings();
  const auth = useAuth();
  const schedules = useSchedules();
  const appLists = useAppLists();
  const blocker = useBlocker();
  const analytics = useAnalytics();
  const personalization = usePersonalization();
  const taskEvents = useTaskEvents(auth.user?.id);
  const teamOwner = useTeamOwner();
  return useMemo(
    () => ({
      settings,
      auth,
      schedules,
      appLists,
      blocker,
      analytics,
      personalization,
      taskEvents,
      teamOwner,
    }),
    [settings, auth, schedules, appLists, blocker, analytics, personalization, taskEvents, teamOwner],
  );
}

export type AppState = ReturnType<typeof useAppState>;

export const AppContext = createContext<AppState | null>(null);

/** The one state of the main window's pages: nine slices, each kept current by the background's pushes. */
export function AppProvider({ children }: { children: ReactNode }) {
  return <AppContext value={useAppState()}>{children}</AppContext>;
}

export function useApp(): AppState {
  const state = useContext(AppContext);
  if (!state) throw new Error('useApp must be used within an AppProvider');
  return state;
}

export const useLandedTasks = () => useApp().taskEvents.tasks;
export const useTeamOwnerState = () => useApp().teamOwner;

import { type Context, createContext, type ReactNode, useContext, useMemo } from 'react';
import type { FirstAnswers } from '../firstAnswers.ts';
import { useAnalytics } from './useAnalytics.ts';
import { useAppLists } from './useAppLists.ts';
import { useAuth } from './useAuth.ts';
import { useBlocker } from './useBlocker.ts';
import { usePersonalization } from './usePersonalization.ts';
import { useSchedules } from './useSchedules.ts';
import { useSettings } from './useSettings.ts';
import { useSettingsCopy } from './useSettingsCopy.ts';
import { useTaskEvents } from './useTaskEvents.ts';
import { useTeamOwner } from './useTeamOwner.ts';

/** Each slice keeps its identity until something in it changes. */
function useSlices(first?: FirstAnswers) {
  const auth = useAuth(first?.user);
  const copy = useSettingsCopy(first?.settings, auth.user?.id);
  return {
    settings: useSettings(copy),
    auth,
    schedules: useSchedules(copy),
    appLists: useAppLists(copy),
    blocker: useBlocker(copy),
    analytics: useAnalytics(copy),
    personalization: usePersonalization(copy),
    taskEvents: useTaskEvents(auth.user?.id, first?.snapshot),
    teamOwner: useTeamOwner(auth.user?.id),
  };
}

export type AppState = ReturnType<typeof useSlices>;

const AppContext = createContext<AppState | null>(null);
const sliceContexts = new Map<keyof AppState, Context<unknown>>();

function useProvided<Value>(context: Context<Value | null>, hook: string): Value {
  const value = useContext(context);
  if (!value) throw new Error(`${hook} must be used within an AppProvider`);
  return value;
}

/** A context for each slice, so that a component is drawn again only for the slices that it reads. */
function sliceHook<Name extends keyof AppState>(name: Name): () => AppState[Name] {
  const context = createContext<unknown>(null);
  sliceContexts.set(name, context);
  const hook = `use${name[0].toUpperCase()}${name.slice(1)}State`;
  return () => useProvided(context, hook) as AppState[Name];
}

export const useSettingsState = sliceHook('settings');
export const useAuthState = sliceHook('auth');
export const useSchedulesState = sliceHook('schedules');
export const useAppListsState = sliceHook('appLists');
export const useBlockerState = sliceHook('blocker');
export const useAnalyticsState = sliceHook('analytics');
export const usePersonalizationState = sliceHook('personalization');
export const useTaskEventsState = sliceHook('taskEvents');
export const useTeamOwnerState = sliceHook('teamOwner');
export const useLandedTasks = () => useTaskEventsState().tasks;

/** Every slice at once. Its callers are drawn again at each change of any, every few seconds of work. */
export const useApp = (): AppState => useProvided(AppContext, 'useApp');

interface AppProviderProps {
  children: ReactNode;
  /** With them the pages are complete at their first drawing. */
  firstAnswers?: FirstAnswers;
}

/** The one state of the main window's pages: nine slices, each kept current by the background's pushes. */
export function AppProvider({ children, firstAnswers }: AppProviderProps) {
  const slices = useSlices(firstAnswers);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the record is new at every drawing, its slices aren't
  const state = useMemo(() => slices, Object.values(slices));
  let tree = <AppContext value={state}>{children}</AppContext>;
  for (const [name, Slice] of sliceContexts) tree = <Slice value={state[name]}>{tree}</Slice>;
  return tree;
}

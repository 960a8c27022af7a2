import type { Settings } from '@workmosaic/shared';
import type { OsName } from '../platform/platform.ts';
import type { TaskEventStore } from '../stats/index.ts';
import { MayLeave, sendableTimeline } from '../taskInference/index.ts';
import type { MainState } from './mainState.ts';

/** Each is asked at the moment of use, and answers null while its service is absent. */
interface History {
  getTaskEventStore(): TaskEventStore | null;
  getSettingsManager(): { getSettings(): Partial<Settings> | null } | null;
}

/** For the steps of the start. */
export function sendableHistoryOf({ services, platform }: Pick<MainState, 'services' | 'platform'>) {
  const history = {
    getTaskEventStore: () => services.taskEventStore,
    getSettingsManager: () => services.settingsManager,
  };
  return sendableHistory(history, platform.app.os);
}

/** The history for those who send it, less what the person allows no longer. */
export function sendableHistory(history: History, os: OsName) {
  const mayLeave = new MayLeave(() => history.getSettingsManager()?.getSettings() ?? {}, os);
  return {
    mayLeave,
    getTaskEventStore() {
      const store = history.getTaskEventStore();
      return store && sendableTimeline(store, mayLeave);
    },
  };
}

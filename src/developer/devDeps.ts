import { shiftDateKey } from '@workmosaic/shared';
import type { AuthManager } from '../auth/index.ts';
import type { AnswerOf } from '../bridge/channels.ts';
import type { SetupNudges } from '../nudges/index.ts';
import type { AppHost, AppWindow } from '../platform/platform.ts';
import type { DesktopSettingsManager } from '../settings/index.ts';
import type { BlockStore, StatsCache, TaskEventStore } from '../stats/index.ts';
import { formatDayInTz, resolveTimezone } from '../utils/dayInTz.ts';
import type { Slots } from '../utils/slots.ts';

export interface DevDeps {
  app: Pick<AppHost, 'packaged'>;
  now(): number;
  services: Slots<{
    settingsManager: DesktopSettingsManager;
    authManager: AuthManager;
    statsCache: StatsCache;
    taskEventStore: TaskEventStore;
    blockStore: BlockStore;
    setupNudges: SetupNudges;
  }>;
  getMainWindow(): AppWindow | null;
  sendDailyEmailNow(): Promise<AnswerOf<'dev:sendDailyEmailNow'>>;
}

export const SUCCESS = { success: true } as const;

export function localDays({ now }: DevDeps, { settings }: DesktopSettingsManager) {
  const today = formatDayInTz(new Date(now()), resolveTimezone(settings));
  return { today, yesterday: shiftDateKey(today, -1) };
}

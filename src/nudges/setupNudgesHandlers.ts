import { BROWSER_GAP_TOAST_MIN_SEC, messageOf, WORK_CONTEXT_MIN_DATA_DAYS } from '@workmosaic/shared';
import { z } from 'zod';
import type { SetupSignals } from '../bridge/channels/support.ts';
import { registerHandlers } from '../bridge/handlers.ts';
import type { AppHost, AppWindow, ChannelRegistry } from '../platform/platform.ts';
import { type Account, type SpanStore, signedInUser, type TaskEventStore } from '../stats/index.ts';
import { createOcrBlindSpotProvider, supportsOcr } from '../taskInference/index.ts';
import { formatDayInTz, resolveTimezone } from '../utils/dayInTz.ts';
import type { Slots } from '../utils/slots.ts';
import { type NudgeSettings, nudgeStateOf, patchNudgeState } from './nudgeState.ts';
import type { SetupNudges } from './setupNudges.ts';

const NO_SIGNALS: SetupSignals = {
  browserGaps: [],
  browserGapToastMinSec: BROWSER_GAP_TOAST_MIN_SEC,
  timelineDataDays: 0,
  workContextMinDataDays: WORK_CONTEXT_MIN_DATA_DAYS,
  onboardingCompletedAt: null,
  ocrBlindSpot: null,
};

/** The members of the state that pages may change. Only this process changes the others. */
const PagePatch = z.strictObject({
  hidden_rows: z.record(z.string(), z.boolean()).optional(),
  browser_gap_last_toast: z.record(z.string(), z.string()).optional(),
  setup_card_collapsed: z.boolean().optional(),
  daily_email_reminder_shown_at: z.number().optional(),
});

export interface SetupNudgesDeps {
  app: Pick<AppHost, 'os' | 'osVersion'>;
  now(): number;
  services: Slots<{
    setupNudges: Pick<SetupNudges, 'getBrowserGaps'>;
    settingsManager: NudgeSettings;
    taskEventStore: Pick<TaskEventStore, 'countByLocalDate'>;
    authManager: Pick<Account, 'getSession'>;
  }>;
  getSpanStore(): SpanStore | null;
  getMainWindow(): AppWindow | null;
}

export function registerSetupNudgesHandlers(registry: ChannelRegistry, deps: SetupNudgesDeps) {
  const getUserId = () => signedInUser(deps.services.authManager)?.id ?? null;
  const settings = () => deps.services.settingsManager?.getSettings();
  const ocrBlindSpot = createOcrBlindSpotProvider({
    getSpanStore: deps.getSpanStore,
    getUserId,
    getTodayLocalDate: () => formatDayInTz(new Date(deps.now()), resolveTimezone(settings())),
    platformEligible: supportsOcr(deps.app.os, deps.app.osVersion),
  });

  function timelineDataDays(): number {
    const userId = getUserId();
    if (userId === null) return 0;
    const { taskEventStore } = deps.services;
    return taskEventStore?.countByLocalDate({ userId, days: WORK_CONTEXT_MIN_DATA_DAYS }).data.size ?? 0;
  }

  return registerHandlers(registry, {
    'setupNudges:getState'() {
      try {
        return {
          ...NO_SIGNALS,
          browserGaps: deps.services.setupNudges?.getBrowserGaps() ?? [],
          timelineDataDays: timelineDataDays(),
          onboardingCompletedAt: settings()?.onboarding_completed_at ?? null,
          ocrBlindSpot: ocrBlindSpot(),
        };
      } catch (error) {
        console.error('[SetupNudges] getState failed:', messageOf(error));
        return NO_SIGNALS;
      }
    },

    'setupNudges:patchState': {
      args: [PagePatch],
      refuse: () => ({ success: false, error: 'invalid_patch' }),
      async handle(_sender, patch) {
        const { settingsManager } = deps.services;
        if (!settingsManager) return { success: false, error: 'settings_manager_not_initialized' };
        try {
          await patchNudgeState(settingsManager, patch);
          // Writing the setting doesn't tell the pages by itself.
          const setup_nudge_state = nudgeStateOf(settingsManager);
          deps.getMainWindow()?.push('settings-changed', { setup_nudge_state });
          return { success: true };
        } catch (error) {
          console.error('[SetupNudges] patchState failed:', messageOf(error));
          return { success: false, error: messageOf(error) };
        }
      },
    },
  });
}

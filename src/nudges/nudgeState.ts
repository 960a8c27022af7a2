import type { SetupNudgeState } from '../bridge/channels/support.ts';
import type { DesktopSettingsManager } from '../settings/index.ts';

export type NudgeSettings = Pick<DesktopSettingsManager, 'getSettings' | 'update'>;

export function nudgeStateOf(settingsManager: NudgeSettings): SetupNudgeState {
  return settingsManager.getSettings().setup_nudge_state ?? {};
}

/** Reads and assigns in one go, so that the pages and this process never undo each other's changes. */
export function patchNudgeState(
  settingsManager: NudgeSettings,
  patch: SetupNudgeState,
  { silent = false } = {},
): Promise<void> {
  return settingsManager.update(
    { setup_nudge_state: { ...nudgeStateOf(settingsManager), ...patch } },
    { silent },
  );
}

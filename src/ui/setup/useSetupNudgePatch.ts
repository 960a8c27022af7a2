import type { SetupNudgeState } from '../../bridge/channels/support.ts';
import { desktopApi } from '../desktopApi.ts';

/**
 * Send only what changes: it is merged into the stored value, of which the page's copy may lag behind. Never fails: a
 * hint that comes back does no harm.
 */
async function patchSetupNudgeState(patch: SetupNudgeState): Promise<void> {
  try {
    await desktopApi()?.setupNudges?.patchState(patch);
  } catch {
    // The hint may show again.
  }
}

export const useSetupNudgePatch = (): typeof patchSetupNudgeState => patchSetupNudgeState;

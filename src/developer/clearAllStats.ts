import { failed } from '@workmosaic/shared';
import { getSupabaseClient } from '../auth/index.ts';
import type { DesktopSettingsManager } from '../settings/index.ts';
import { sessionBlockStore, signedInUser } from '../stats/index.ts';
import { type DevDeps, localDays, SUCCESS } from './devDeps.ts';

/** Deletes the person's statistics at the backend first. If that fails, nothing on this computer is touched. */
export async function clearAllStats(deps: DevDeps, settingsManager: DesktopSettingsManager) {
  const { authManager } = deps.services;
  if (!authManager) return failed('auth_manager_not_initialized');
  if (!(await authManager.ensureValidToken())) return failed('not_authenticated');
  const userId = signedInUser(authManager)?.id;
  if (!userId) return failed('no_user_id');
  const { error } = await getSupabaseClient().rpc('dev_clear_user_stats', { p_user_id: userId });
  if (error) return failed(`delete_failed: ${error.message}`);
  // After a change of account, the block store and the counters below would be the next person's.
  if (signedInUser(authManager)?.id !== userId) return failed('not_authenticated');

  // Rows that stayed on this computer would flow straight back into the statistics.
  const blockStore = sessionBlockStore(deps.services.blockStore, authManager);
  for (const result of [deps.services.taskEventStore?.deleteForUser(userId), blockStore?.deleteAll()]) {
    if (result?.error) console.warn('[Dev] A local store was not cleared:', result.error);
  }
  await settingsManager._dispatchSettingsUpdate({
    today_blocked_count: 0,
    weekly_blocked_count: 0,
    lifetime_blocked_count: 0,
    streak: 0,
    blocks_left: settingsManager.settings.daily_quota,
    last_streak_date: 0,
    last_weekly_reset: 0,
    last_active_day: localDays(deps, settingsManager).today,
  });
  deps.services.statsCache?.clear();
  deps.getMainWindow()?.push('stats:event', { kind: 'cleared' });
  return SUCCESS;
}

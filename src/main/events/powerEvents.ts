import { checkAndRollover } from '../../commands/index.ts';
import type { MainState } from '../mainState.ts';

/**
 * No credential work runs across a sleep: a token that is renewed while the answer cannot arrive is lost. Some
 * machines sleep without saying so, which makes the lock of the screen the only sign.
 */
export function followPower({ platform, services }: MainState): void {
  const { power } = platform;
  power.on('suspend', () => {
    services.authManager?.notifySuspend();
    leave();
  });
  power.on('lock-screen', leave);
  power.on('unlock-screen', () => void unlock());
  power.on('resume', () => void resume());

  function leave(): void {
    services.authManager?.stopPeriodicRefresh();
    // The account may go on elsewhere.
    services.settingsManager?.account.sync.noteAbsence();
  }

  async function unlock(): Promise<void> {
    services.settingsManager?.account.sync.noteAbsence();
    await refreshAuthOnWake();
    await services.settingsManager?.account.retryFailed();
  }

  async function refreshAuthOnWake(): Promise<void> {
    const { authManager } = services;
    try {
      await authManager?.ensureValidToken();
    } catch (error) {
      console.error('[AUTH] Wake refresh failed:', error);
    }
    authManager?.startPeriodicRefresh();
  }

  /**
   * The order matters. The day is computed in the zone the computer woke up in, and doesn't wait for the network. The
   * account's own counts come after that, because they need its row, and the row a fresh token.
   */
  async function resume(): Promise<void> {
    const { authManager, settingsManager, trackingGate } = services;
    authManager?.notifyResume();
    settingsManager?.account.sync.noteAbsence();
    await settingsManager?.ensureTimezoneMatchesSystem();
    await checkAndRollover(settingsManager);
    trackingGate?.checkPauseExpiry('wake');
    await refreshAuthOnWake();
    await settingsManager?.account.retryFailed();
  }
}

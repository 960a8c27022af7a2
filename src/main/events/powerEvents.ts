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
    services.authManager?.stopPeriodicRefresh();
  });
  power.on('lock-screen', () => services.authManager?.stopPeriodicRefresh());
  power.on('unlock-screen', () => void refreshAuthOnWake());
  power.on('resume', () => void resume());

  async function refreshAuthOnWake(): Promise<void> {
    const { authManager } = services;
    try {
      await authManager?.ensureValidToken();
    } catch (error) {
      console.error('[AUTH] Wake refresh failed:', error);
    }
    authManager?.startPeriodicRefresh();
  }

  /** In this order: the day is computed in the zone the machine woke up in, and sent with a fresh token. */
  async function resume(): Promise<void> {
    const { authManager, settingsManager, trackingGate } = services;
    authManager?.notifyResume();
    await refreshAuthOnWake();
    void settingsManager?.account.retryFailed();
    await settingsManager?.ensureTimezoneMatchesSystem();
    await checkAndRollover(settingsManager);
    trackingGate?.checkPauseExpiry('wake');
  }
}

import type { MainState } from '../mainState.ts';
import type { Notifications } from '../notifications.ts';

/** Runs whenever a break is over; with the minutes it lasted when it ran its full course. */
export function createBreakEnd(state: MainState, notifications: Notifications) {
  return async function onBreakEnded(durationMinutes?: number | null): Promise<void> {
    const { localServer, settingsManager, classifier } = state.services;
    if (localServer && localServer.connectedClients.size > 0) localServer.broadcastSettingsChange();
    state.mainWindow?.push('break-ended');
    if (durationMinutes) {
      notifications.showOSNotification(settingsManager, {
        title: `Your ${durationMinutes}m break is over!`,
        body: 'Back to work 💪',
        autoCloseMs: 5000,
      });
    }
    try {
      await classifier?.recheckCurrentApp();
    } catch (error) {
      console.error('[DESKTOP] Error re-checking app after break end:', error);
    }
  };
}

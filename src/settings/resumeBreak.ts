import type { DesktopSettingsManager } from './desktopSettingsManager.ts';

/** Picks up a break that was running when the program last ended; one that is over by now is cleared. */
export async function resumeBreak(
  settingsManager: DesktopSettingsManager,
  onEnd: (durationMinutes: number | null) => unknown,
): Promise<void> {
  const stored = settingsManager.settings.current_break;
  if (!stored) return;
  if (settingsManager.isOnBreak()) settingsManager.scheduleBreakEnd(stored.end_time, onEnd);
  else await settingsManager.endBreak();
}

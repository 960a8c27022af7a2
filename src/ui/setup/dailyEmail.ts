import type { useSettingsState } from '../state/index.ts';

export const DAILY_EMAIL_TEXT = 'A short morning recap of what you worked on the day before.';

/** Reads the settings again afterwards, because a change that is dropped doesn't fail. */
export async function turnOnDailyEmail(settings: ReturnType<typeof useSettingsState>): Promise<void> {
  await settings.updateSettings({ daily_email_enabled: true, _source: 'setup_nudges' });
  await settings.loadSettings();
}

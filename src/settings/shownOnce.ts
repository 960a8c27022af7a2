import type { Settings } from '@workmosaic/shared';
import type { DesktopSettingsManager } from './desktopSettingsManager.ts';
import { isVersionOlder } from './isVersionOlder.ts';

/** A person who starts over waits for the restart: the backend gets this long to hear of it. */
const RESET_WRITE_LIMIT_MS = 4000;

type Manager = Pick<DesktopSettingsManager, 'settings' | 'now' | 'change' | 'changeBeforeEnd' | 'update'>;

/** Run it at every start, before any page can ask what is to be shown. */
export function reconcileStamps(manager: Manager, currentVersion: string): void {
  const { onboarding_completed, onboarding_completed_at, product_tour_state, whats_new_seen_version } =
    manager.settings;
  if (!onboarding_completed) {
    // Nobody is shown the notes of their first version.
    if (whats_new_seen_version !== currentVersion)
      void manager.update({ whats_new_seen_version: currentVersion });
  } else if (!onboarding_completed_at || !product_tour_state) {
    // Installs that are older than these stamps count from this launch, and never see the tour.
    void manager.update({
      onboarding_completed_at: onboarding_completed_at || manager.now(),
      product_tour_state: product_tour_state || 'seen',
    });
  }
}

export function markOnboardingCompleted(manager: Manager, answers: Settings['onboarding_data']): void {
  void manager.change({
    onboarding_completed: true,
    onboarding_data: answers,
    onboarding_completed_at: manager.now(),
    product_tour_state: 'pending',
  });
}

export function resetOnboarding(manager: Manager): Promise<void> {
  const reset = { onboarding_data: null, onboarding_completed_at: null, product_tour_state: null };
  return manager.changeBeforeEnd({ onboarding_completed: false, ...reset }, RESET_WRITE_LIMIT_MS);
}

/** `notesVersion` is the release whose notes this build carries. */
export function shouldShowWhatsNew({ settings }: Manager, notesVersion: string): boolean {
  return settings.onboarding_completed && isVersionOlder(settings.whats_new_seen_version, notesVersion);
}

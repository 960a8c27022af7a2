import { useEffect } from 'react';
import { stopSessionRecording } from '../analytics/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { Toasts } from '../kit/index.ts';
import type { OnboardingData } from '../onboarding/index.ts';
import { OnboardingV2Root } from '../onboarding/index.ts';

/** The stored list with what is new in `added`, whatever its letter case; the person's spelling stays. */
export function mergedList(stored: unknown, added: readonly string[]): string[] {
  const merged: string[] = Array.isArray(stored) ? [...stored] : [];
  const known = new Set(merged.map((item) => item.toLowerCase()));
  for (const item of added) {
    if (known.has(item.toLowerCase())) continue;
    known.add(item.toLowerCase());
    merged.push(item);
  }
  return merged;
}

async function applyChoices(result: OnboardingData): Promise<void> {
  const api = desktopApi();
  if (!api?.getSettings || !api.updateSettings) return;
  const stored = await api.getSettings();
  const lockdown = result.blockingMode === 'lockdown';
  await api.updateSettings({
    blocker_mode: lockdown ? 'strict' : result.blockingMode,
    lockdown_enabled: lockdown,
    enabled: true,
    subjective_block_list: mergedList(
      stored?.subjective_block_list,
      result.blockCategorySelections.map(({ label }) => label),
    ),
    static_block_list: mergedList(stored?.static_block_list, [
      ...result.blockStaticWebsites,
      ...result.blockStaticApps,
    ]),
  });
}

/** A new person's first steps. What they chose is stored, and whatever fails, they get into the program. */
export function OnboardingShell({ onCompleted }: { onCompleted: () => void }) {
  useEffect(() => document.documentElement.classList.add('dark'), []);

  const complete = async (result: OnboardingData) => {
    await applyChoices(result).catch((error) =>
      console.error('[App] Error applying onboarding settings:', error),
    );
    await desktopApi()
      ?.markOnboardingCompleted(result as unknown as Record<string, unknown>)
      .catch((error) => console.error('[App] Error storing the onboarding:', error));
    stopSessionRecording();
    onCompleted();
  };

  return (
    <>
      <OnboardingV2Root onComplete={complete} />
      <Toasts />
    </>
  );
}

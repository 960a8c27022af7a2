import type { Settings } from '@workmosaic/shared';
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

/** Adds what was picked to the stored lists. All else is left as it is: the account may have been used for long. */
async function applyChoices(result: OnboardingData): Promise<void> {
  const api = desktopApi();
  const picked = {
    subjective_block_list: result.blockCategorySelections.map(({ label }) => label),
    static_block_list: [...result.blockStaticWebsites, ...result.blockStaticApps],
  };
  const stored = await api?.getSettings();
  if (!stored) throw new Error('The stored lists could not be read');
  const changes: Partial<Settings> = {};
  for (const key of ['subjective_block_list', 'static_block_list'] as const) {
    if (picked[key].length > 0) changes[key] = mergedList(stored[key], picked[key]);
  }
  if (Object.keys(changes).length > 0) await api?.updateSettings(changes);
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

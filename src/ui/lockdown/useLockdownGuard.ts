import { useEffect, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import type { ChallengeProps } from './LockdownChallengeDialog.tsx';
import { pickRandom, usablePhrases } from './phrases.ts';

const FALLBACK_PHRASE = 'Yes, I choose to turn off this focus safeguard now';
const REREAD_DELAY_MS = 100;
/** Until the settings could be read, nobody knows whether there is a Lockdown to guard. */
const RETRY_MS = 1000;

interface Wording {
  title?: string;
  description?: string;
  confirmLabel?: string;
}

/** Runs the action at once, or in Lockdown after a phrase was typed. Its failures are the action's own affair. */
export type GuardAction = (action: () => unknown, wording?: Wording) => void;

/** Reads the settings by itself, because the blocker's window has no shared state. */
function useLockdownSettings() {
  const [isActive, setActive] = useState(false);
  const [phrases, setPhrases] = useState<string[]>([]);

  useEffect(() => {
    const api = desktopApi();
    let reread: ReturnType<typeof setTimeout> | undefined;
    let isGone = false;
    const read = async () => {
      const settings = await api?.getSettings().catch(() => undefined);
      if (isGone) return;
      if (!settings) {
        reread = setTimeout(read, RETRY_MS);
        return;
      }
      setActive(Boolean(settings.lockdown_enabled));
      setPhrases(usablePhrases(settings.unlock_phrases));
    };
    void read();
    const unsubscribe = api?.onSettingsChanged((changes) => {
      const tellsLockdown = changes?.lockdown_enabled !== undefined;
      const tellsPhrases = Array.isArray(changes?.unlock_phrases);
      if (tellsLockdown) setActive(Boolean(changes.lockdown_enabled));
      if (tellsPhrases) setPhrases(usablePhrases(changes?.unlock_phrases));
      if (tellsLockdown || tellsPhrases) return;
      clearTimeout(reread);
      reread = setTimeout(read, REREAD_DELAY_MS);
    });
    return () => {
      isGone = true;
      clearTimeout(reread);
      unsubscribe?.();
    };
  }, []);

  return { isActive, phrases };
}

/** One for each screen that guards actions; the screen shows `<LockdownChallengeDialog {...challengeProps} />`. */
export function useLockdownGuard() {
  const { isActive, phrases } = useLockdownSettings();
  const [challenge, setChallenge] = useState<(Wording & { phrase: string; action: () => unknown }) | null>(
    null,
  );

  const guardAction: GuardAction = (action, wording) => {
    if (isActive) setChallenge({ ...wording, phrase: pickRandom(phrases) ?? FALLBACK_PHRASE, action });
    else action();
  };

  const challengeProps: ChallengeProps = {
    open: challenge !== null,
    onOpenChange: (open) => open || setChallenge(null),
    phrase: challenge?.phrase ?? '',
    title: challenge?.title || 'Lockdown Mode Active',
    description: challenge?.description || 'Type the phrase below to confirm this change.',
    confirmLabel: challenge?.confirmLabel || 'Confirm',
    onConfirm: () => challenge?.action(),
  };

  return { isLockdownActive: isActive, guardAction, challengeProps };
}

import { DEFAULT_DAILY_QUOTA, STATS_RESET_DEFAULTS } from '@workmosaic/shared';
import { useState } from 'react';
import { pickRandom, usablePhrases, useLockdownGuard } from '../lockdown/index.ts';
import { appDisplayName } from '../surfaces/index.ts';
import { useOnDemand } from '../useOnDemand.ts';
import { useTheme } from '../useTheme.ts';
import { BlockerOverlay } from './BlockerOverlay.tsx';
import { BLOCKER_IMAGES } from './blockerWindow.ts';
import type { Opening } from './opening.ts';
import { allowOnce, closeApplication, takeBreak } from './waysOut.ts';

const ALLOW_ONCE = {
  title: 'Allow App Temporarily',
  description: 'Type the phrase to allow this app just this once.',
};
const TAKE_BREAK = { title: 'Take a Break', description: 'Type the phrase to pause blocking temporarily.' };

const loadChallenge = () => import('./BlockerChallenge.tsx');

/** The page of the full-screen window; it must always offer a way out. */
export function BlockerApp({ classification, settings, status = STATS_RESET_DEFAULTS }: Opening) {
  const { appName = '', reason = '' } = classification;
  const { isLockdownActive, guardAction, challengeProps } = useLockdownGuard();
  const challenge = useOnDemand(loadChallenge, isLockdownActive);
  const [unlockPhrase] = useState(() => pickRandom(usablePhrases(settings?.unlock_phrases)));
  const [picture] = useState(() =>
    settings?.blocker_image_mode === 'memes' ? pickRandom(BLOCKER_IMAGES) : undefined,
  );
  const [leavingBy, setLeavingBy] = useState<'closing' | 'option' | null>(null);
  useTheme(settings?.theme);

  /** One way at a time: a second press would spend a second unblock. */
  const leave = async (way: 'closing' | 'option', go: () => Promise<void>) => {
    setLeavingBy(way);
    await go();
    setLeavingBy(null);
  };
  const choose = (minutes: number) =>
    guardAction(
      () => leave('option', () => (minutes === 0 ? allowOnce(appName) : takeBreak(minutes))),
      minutes === 0 ? ALLOW_ONCE : TAKE_BREAK,
    );

  return (
    <>
      <BlockerOverlay
        displayName={appDisplayName(appName)}
        reason={reason}
        picture={picture}
        blocksLeft={status.blocks_left}
        dailyQuota={settings?.daily_quota ?? DEFAULT_DAILY_QUOTA}
        streak={status.streak}
        unlockPhrase={unlockPhrase}
        isClosing={leavingBy === 'closing'}
        isLeaving={leavingBy !== null}
        onChoose={choose}
        onCloseApp={() => void leave('closing', () => closeApplication(classification))}
      />
      {challenge && <challenge.BlockerChallenge {...challengeProps} />}
    </>
  );
}

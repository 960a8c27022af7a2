import type { ComponentProps } from 'react';
import { TooltipArea } from '../kit/index.ts';
import { LockdownChallengeDialog } from '../lockdown/index.ts';

/** In a file apart from the page, which is drawn without waiting for all that a dialog needs. */
export function BlockerChallenge(props: ComponentProps<typeof LockdownChallengeDialog>) {
  return (
    <TooltipArea>
      <LockdownChallengeDialog {...props} />
    </TooltipArea>
  );
}

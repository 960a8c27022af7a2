import { useEffect, useState } from 'react';
import { everyMinute } from '../useMinuteClock.ts';

/** What is half typed would be lost, so the window waits until the person has left the field. */
function isTyping(): boolean {
  const field = document.activeElement;
  return Boolean(field?.matches('input, textarea') && (field as HTMLInputElement).value);
}

const computersZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

/**
 * Draws the window anew once the computer is in another time zone: every date that was made before, on each screen,
 * means another hour and often another day there. `savedZone`, the one in the settings, follows the computer's; its
 * change says when to look at once.
 */
export function useTimeZoneChange(savedZone: string | undefined): void {
  const [drawnIn] = useState(computersZone);
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    const look = () => {
      if (computersZone() !== drawnIn && !isTyping()) location.reload();
    };
    look();
    return everyMinute(look);
  }, [drawnIn, savedZone]);
}

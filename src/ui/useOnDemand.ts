import { useEffect, useState } from 'react';

/**
 * A part of the pages that is loaded when it is first wanted, and kept from then on. React's own lazy parts appear
 * no sooner than 300 ms after they were asked for, which is too late for what a button opens.
 */
export function useOnDemand<Part>(load: () => Promise<Part>, isWanted = true): Part | undefined {
  const [part, setPart] = useState<Part>();
  useEffect(() => {
    if (isWanted) load().then(setPart, (error) => console.error('[useOnDemand] Failed to load:', error));
  }, [load, isWanted]);
  return part;
}

import { useEffect, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import type { DoneEntry } from './entries.ts';

/** The finished work of a day, `null` until it was read; a new refresh key reads the same day again. */
export function useDayDoneEntries(localDate: string, refreshKey = ''): DoneEntry[] | null {
  const [answer, setAnswer] = useState<{ localDate: string; entries: DoneEntry[] } | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the refresh key only asks for another read
  useEffect(() => {
    let isCurrent = true;
    const show = (entries: DoneEntry[]) => isCurrent && setAnswer({ localDate, entries });
    readDay(localDate).then(show, () => show([]));
    return () => {
      isCurrent = false;
    };
  }, [localDate, refreshKey]);
  return answer?.localDate === localDate ? answer.entries : null;
}

async function readDay(localDate: string): Promise<DoneEntry[]> {
  if (!localDate) return [];
  const answer = (await desktopApi()?.done.getDayEntries(localDate)) as { entries?: DoneEntry[] } | undefined;
  return answer?.entries ?? [];
}

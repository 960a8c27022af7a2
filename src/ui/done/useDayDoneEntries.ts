import { desktopApi } from '../desktopApi.ts';
import { type Request, useRequest } from '../useRequest.ts';
import type { DoneEntry } from './entries.ts';

/** The finished work of a day; a new refresh key reads the same day again. */
export function useDayDoneEntries(localDate: string, refreshKey = ''): Request<DoneEntry[]> {
  return useRequest(localDate || null, () => readDay(localDate), { refreshKey });
}

async function readDay(localDate: string): Promise<DoneEntry[]> {
  return (await desktopApi()?.done.getDayEntries(localDate))?.entries ?? [];
}

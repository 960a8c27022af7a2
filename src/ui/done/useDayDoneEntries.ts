import { desktopApi } from '../desktopApi.ts';
import { type Request, useRequest } from '../useRequest.ts';
import type { DoneEntry } from './entries.ts';

/** The finished work of a day; read again with a new refresh key, and on focus: no row changes when it is written. */
export function useDayDoneEntries(localDate: string, refreshKey = ''): Request<DoneEntry[]> {
  return useRequest(localDate || null, () => readDay(localDate), { refreshKey, onFocus: true });
}

async function readDay(localDate: string): Promise<DoneEntry[]> {
  return (await desktopApi()?.done.getDayEntries(localDate))?.entries ?? [];
}

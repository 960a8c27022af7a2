import { desktopApi } from '../desktopApi.ts';
import { type Request, useRequest } from '../useRequest.ts';
import type { DoneDays } from './entries.ts';

/**
 * The finished work of a day. It is read again when `refreshKey` changes and when the window gets the focus, because
 * writing it changes no row of the timeline.
 */
export function useDayDoneEntries(localDate: string, refreshKey = ''): Request<DoneDays> {
  return useRequest(localDate || null, () => readDay(localDate), { refreshKey, onFocus: true });
}

async function readDay(localDate: string): Promise<DoneDays> {
  return (await desktopApi()?.done.getDayEntries(localDate)) ?? { entries: [], pending: [] };
}

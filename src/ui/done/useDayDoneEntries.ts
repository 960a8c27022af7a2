import { desktopApi } from '../desktopApi.ts';
import { type Request, useRequest } from '../useRequest.ts';
import type { DoneDays } from './entries.ts';

/**
 * The finished work of a day. It is read again when `refreshKey` changes and when the window gets the focus, because
 * writing it changes no row of the timeline.
 */
export function useDayDoneEntries(localDate: string, refreshKey = ''): Request<DoneDays> {
  const read = () => desktopApi()?.done.getDayEntries(localDate);
  return useRequest(localDate || null, read, { refreshKey, onFocus: true });
}

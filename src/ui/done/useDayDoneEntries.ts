import { desktopApi } from '../desktopApi.ts';
import { onFinalRows } from '../timeline/index.ts';
import { type Request, useRequest } from '../useRequest.ts';
import type { DoneDays } from './entries.ts';

/** Tells when a day was listed, or a task of the lists may have been renamed or deleted. */
export function onDoneChanged(refresh: () => void): () => void {
  const stops = [desktopApi()?.done.onChanged(refresh), onFinalRows(refresh)];
  return () => {
    for (const stop of stops) stop?.();
  };
}

/** The finished work of a day. It is read again when `refreshKey` changes and when the window gets the focus. */
export function useDayDoneEntries(localDate: string, refreshKey = ''): Request<DoneDays> {
  const read = () => desktopApi()?.done.getDayEntries(localDate);
  return useRequest(localDate || null, read, { refreshKey, onFocus: true, onPush: onDoneChanged });
}

import { renderHook } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { useTimeZoneChange } from './useTimeZoneChange.ts';

it('draws the window anew in another time zone, once the settings know of it and nothing is half typed', () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const reload = vi.spyOn(location, 'reload').mockImplementation(() => undefined);
  const zone = vi.spyOn(Intl.DateTimeFormat.prototype, 'resolvedOptions');
  const liveIn = (timeZone: string) =>
    zone.mockReturnValue({ timeZone } as Intl.ResolvedDateTimeFormatOptions);
  liveIn('Europe/Berlin');
  const { rerender, unmount } = renderHook(useTimeZoneChange, { initialProps: 'UTC' });
  rerender('Europe/Berlin');
  expect(reload).not.toHaveBeenCalled();
  liveIn('Asia/Tokyo');
  const field = document.body.appendChild(document.createElement('textarea'));
  field.value = 'It broke when';
  field.focus();
  rerender('Asia/Tokyo');
  expect(reload).not.toHaveBeenCalled();
  field.blur();
  vi.advanceTimersByTime(60_000);
  expect(reload).toHaveBeenCalledOnce();
  unmount();
  field.remove();
});

import { renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { useTimeZoneChange } from './useTimeZoneChange.ts';

it('draws the window anew in another time zone, as soon as the settings know of it', () => {
  const reload = vi.spyOn(location, 'reload').mockImplementation(() => undefined);
  const zone = vi.spyOn(Intl.DateTimeFormat.prototype, 'resolvedOptions');
  const liveIn = (timeZone: string) =>
    zone.mockReturnValue({ timeZone } as Intl.ResolvedDateTimeFormatOptions);
  liveIn('Europe/Berlin');
  const { rerender, unmount } = renderHook(useTimeZoneChange, { initialProps: 'UTC' });
  rerender('Europe/Berlin');
  expect(reload).not.toHaveBeenCalled();
  liveIn('Asia/Tokyo');
  rerender('Asia/Tokyo');
  expect(reload).toHaveBeenCalledOnce();
  unmount();
});

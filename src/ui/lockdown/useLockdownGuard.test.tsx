import { renderHook } from '@testing-library/react';
import { DESKTOP_DEFAULTS } from '@workmosaic/shared';
import { expect, it, vi } from 'vitest';
import { pass, withStandIn } from '../testing/testPage.tsx';
import { useLockdownGuard } from './useLockdownGuard.ts';

it('guards a Lockdown whose setting could not be read at first', async () => {
  vi.useFakeTimers();
  const read = vi
    .fn()
    .mockRejectedValueOnce(new Error('busy'))
    .mockResolvedValue({ ...DESKTOP_DEFAULTS, lockdown_enabled: true });
  withStandIn({ 'settings:get': read });
  const { result } = renderHook(useLockdownGuard);
  await pass(1000);
  expect(result.current.isLockdownActive).toBe(true);
});

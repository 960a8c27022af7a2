import { renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { useSetupNudgePatch } from './index.ts';

afterEach(() => vi.unstubAllGlobals());

it('sends what changes and never fails', async () => {
  const { current: patch } = renderHook(() => useSetupNudgePatch()).result;
  await patch({ daily_email_reminder_shown_at: 1 });
  const patchState = vi.fn().mockRejectedValue(new Error('gone'));
  vi.stubGlobal('desktopAPI', { setupNudges: { patchState } });
  await patch({ daily_email_reminder_shown_at: 2 });
  expect(patchState.mock.calls).toEqual([[{ daily_email_reminder_shown_at: 2 }]]);
});

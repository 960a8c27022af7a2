import { act, renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import { withStandIn } from '../testing/testPage.tsx';
import { aRow } from './testing/testRows.ts';
import { useLiveTask } from './useLiveTask.ts';

it("keeps the live block over a refreshed token, and drops it for somebody else's", async () => {
  const liveBlock = aRow('Plan', '09:00', '09:20', { user_id: 'ada' });
  const answers = [{ liveBlock }];
  const { push } = withStandIn({ 'tasks:getLive': () => answers.pop() ?? new Promise(() => undefined) });
  const { result } = renderHook(useLiveTask);
  await act(async () => undefined);
  await push('auth:stateChange', { user: { id: 'ada' } });
  expect(result.current).toEqual(liveBlock);
  await push('auth:stateChange', { user: { id: 'grace' } });
  expect(result.current).toBeNull();
});

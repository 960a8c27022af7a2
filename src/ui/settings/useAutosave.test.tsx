import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useAutosave } from './useAutosave.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

function typing(save = vi.fn(async (_text: string) => ({ success: true }))) {
  const onSaved = vi.fn();
  const field = renderHook(({ text, ready }) => useAutosave(text, ready, save, onSaved), {
    initialProps: { text: '', ready: false },
  });
  return {
    save,
    onSaved,
    status: () => field.result.current,
    type: (text: string) => field.rerender({ text, ready: true }),
    leave: field.unmount,
  };
}

it('saves a moment after the last change, never the text that was loaded', async () => {
  const { save, onSaved, status, type } = typing();
  type('loaded');
  await pass(2000);
  type('loaded and');
  await pass(799);
  type('loaded and changed ');
  await pass(799);
  expect(save).not.toHaveBeenCalled();
  await pass(1);
  expect(save.mock.calls).toEqual([['loaded and changed']]);
  expect([status(), onSaved.mock.lastCall]).toEqual(['saved', ['loaded and changed']]);
  await pass(2000);
  expect(status()).toBe('idle');
});

it('saves what is still unsaved when the screen goes away', async () => {
  const { save, type, leave } = typing();
  type('loaded');
  type('half a sen');
  leave();
  await pass(2000);
  expect(save.mock.calls).toEqual([['half a sen']]);
});

it('tells a failure and tries again with the next change or at the end', async () => {
  const { save, status, type, leave } = typing(vi.fn().mockRejectedValue(new Error('disk full')));
  type('loaded');
  type('changed');
  await pass(800);
  expect(status()).toBe('error');
  leave();
  expect(save).toHaveBeenCalledTimes(2);
});

it.each(['stays', 'leaves'])(
  'stores the text gone back to during a save, when the person %s',
  async (way) => {
    const slowly = () => new Promise<{ success: boolean }>((end) => setTimeout(end, 5000, { success: true }));
    const { save, type, leave } = typing(vi.fn(slowly));
    type('first');
    type('second');
    await pass(800);
    type('first');
    if (way === 'leaves') leave();
    await pass(5000);
    await pass(800);
    expect(save.mock.calls).toEqual([['second'], ['first']]);
  },
);

import { beforeEach, expect, it, vi } from 'vitest';

const fork = vi.hoisted(() => vi.fn());
vi.mock('node:child_process', () => ({ fork }));

beforeEach(() => {
  vi.useFakeTimers();
  // It remembers the backend that it started.
  vi.resetModules();
  return () => void vi.useRealTimers();
});

it.each([
  { case: 'is slow', answersAfterSec: 20, endsAfterSec: null, isTold: false },
  { case: 'ends', answersAfterSec: null, endsAfterSec: 1, isTold: true },
  { case: 'hangs', answersAfterSec: null, endsAfterSec: null, isTold: true },
  { case: 'finds another one in its place', answersAfterSec: 1, endsAfterSec: 1, isTold: false },
  { case: 'finds a foreign program there', answersAfterSec: 0, endsAfterSec: 1, isTold: true, location: '/' },
])(
  'tells of a backend that $case: $isTold',
  async ({ answersAfterSec, endsAfterSec, isTold, location = '/mails' }) => {
    const startMs = Date.now();
    const isPast = (second: number | null) => second !== null && Date.now() - startMs >= second * 1000;
    const own = {
      signalCode: null,
      kill: () => true,
      get exitCode() {
        return isPast(endsAfterSec) ? 1 : null;
      },
    };
    fork.mockReturnValue(own);
    vi.spyOn(globalThis, 'fetch').mockImplementation(async () => {
      if (!isPast(answersAfterSec)) throw new Error('fetch failed');
      return new Response(null, { status: 302, headers: { location } });
    });
    const told = vi.spyOn(console, 'error').mockImplementation(() => undefined);

    const { startLocalBackend } = await import('./localBackend.ts');
    let isStarted = false;
    void startLocalBackend('data').then(() => {
      isStarted = true;
    });
    await vi.advanceTimersByTimeAsync(61_000);
    expect([isStarted, told.mock.calls.length > 0]).toEqual([true, isTold]);
  },
);

it("waits for another's backend that has ended, and says so once", async () => {
  let isThere = true;
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () => {
    if (!isThere) throw new Error('fetch failed');
    return new Response(null, { status: 302, headers: { location: '/mails' } });
  });
  const told = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  fork.mockClear();

  const { startLocalBackend } = await import('./localBackend.ts');
  await startLocalBackend('data');
  const toldAfter = async (isThereNow: boolean) => {
    isThere = isThereNow;
    await vi.advanceTimersByTimeAsync(60_000);
    return told.mock.calls.length;
  };
  expect([await toldAfter(false), await toldAfter(true), await toldAfter(false)]).toEqual([1, 1, 2]);
  expect(fork).not.toHaveBeenCalled();
});

import { describe, expect, it, vi } from 'vitest';
import { TIMED_OUT, within } from './within.ts';

function oneTimer() {
  const timer = { fire: () => {}, stop: vi.fn() };
  const after = (_delayMs: number, run: () => void) => {
    timer.fire = run;
    return timer.stop;
  };
  return Object.assign(timer, { after });
}

describe('within', () => {
  it("passes on the work's answer or failure and leaves no timer behind", async () => {
    const timer = oneTimer();
    expect(await within(100, Promise.resolve(null), timer)).toBeNull();
    await expect(within(100, Promise.reject(new Error('offline')), timer)).rejects.toThrow('offline');
    expect(timer.stop).toHaveBeenCalledTimes(2);
  });

  it('stops waiting at the limit', async () => {
    const timer = oneTimer();
    const waiting = within(100, new Promise(() => {}), timer);
    timer.fire();
    expect(await waiting).toBe(TIMED_OUT);
  });
});

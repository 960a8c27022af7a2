import { expect, it, onTestFinished, vi } from 'vitest';
import { JumpingClock } from '../../utils/testing/jumpingClock.ts';
import { OAUTH_ABANDON_MS, startLoopback } from './loopback.ts';
import { openSignInPage } from './openSignInPage.ts';

async function aLoopback(expectedState: () => string | undefined = () => 'ours') {
  const clock = new JumpingClock(0);
  const loopback = await startLoopback({ expectedState, timers: clock });
  onTestFinished(loopback.close);
  return {
    ...loopback,
    clock,
    visit: async (rest: string) => (await fetch(`${loopback.url}${rest}`)).status,
  };
}

it('waits through every redirect but the right one, and keeps its code', async () => {
  const { visit, code } = await aLoopback(vi.fn().mockReturnValueOnce(undefined).mockReturnValue('ours'));
  const statuses = [];
  for (const rest of [
    '?code=early',
    '/icon?code=a&state=ours',
    '?code=b&state=theirs',
    '?code=c',
    '?state=ours',
    '?error=access_denied',
    '?error=access_denied&state=theirs',
    '?code=right&state=ours',
    '?code=late&state=ours',
  ]) {
    statuses.push(await visit(rest));
  }
  expect([statuses, await code]).toEqual([[400, 404, 400, 400, 400, 400, 400, 200, 200], 'right']);
});

it("ends with the vendor's error, after five minutes, or when it is closed", async () => {
  const [denied, abandoned, closed] = [await aLoopback(), await aLoopback(), await aLoopback()];
  await denied.visit('?error=access_denied%3C1%3E&state=ours');
  await abandoned.clock.advanceTo(OAUTH_ABANDON_MS);
  closed.close();
  const codes = await Promise.all(
    [denied, abandoned, closed].map(({ code }) => code.catch((error) => error.code)),
  );
  expect(codes).toEqual(['oauth_access_denied', 'oauth_abandoned', 'oauth_closed']);
  await expect(closed.visit('')).rejects.toThrow();
});

it.each([
  ['https://vendor.example/authorize', 1],
  ['http://127.0.0.1:8000/authorize', 1],
  ['http://127.0.0.1.vendor.example/', 0],
  ['file:///Applications/Calculator.app', 0],
  ['ms-msdt:/id', 0],
])('opens %s %i times', async (address, times) => {
  const open = vi.fn(async () => {});
  await openSignInPage(open, address).catch(() => undefined);
  expect(open).toHaveBeenCalledTimes(times);
});

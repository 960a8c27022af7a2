import { describe, expect, it, vi } from 'vitest';
import { eventually, startTestLink } from '../../tests/extensionLink.ts';
import type { ScriptedExtension } from './testing/scriptedExtension.ts';
import { CLAIM_TIMEOUT_MS } from './windowClaims.ts';

/** A local server whose claims can be timed out at once, with the unclaimed browsers that it last told the pages. */
async function aLink() {
  const link = await startTestLink();
  const { server, clock, pushes } = link;
  return {
    ...link,
    timeOut: () => clock.advanceTo(clock.now() + CLAIM_TIMEOUT_MS),
    shown: () =>
      (pushes('extensions-status-changed').at(-1) as { unclaimedBrowsers: string[] }).unclaimedBrowsers,
    /** Has the browser marked as unclaimed, by leaving a claim without an answer. */
    async leaveUnclaimed(browser: string) {
      const claim = server.requestWindowClaim(browser);
      await clock.advanceTo(clock.now() + CLAIM_TIMEOUT_MS);
      expect(await claim).toBe(false);
    },
  };
}

const answerNext = async (extension: ScriptedExtension) => {
  const { payload } = await extension.next('window:claimFocus');
  await extension.claimWindow(payload.claimId);
};

describe('a browser window in front', () => {
  it('is covered when an extension answers, and marked when none does', async () => {
    const { connect, server, shown, leaveUnclaimed } = await aLink();
    const missing = vi.fn();
    server.setUnclaimedBrowserCallback(missing);
    const chrome = await connect();
    await leaveUnclaimed('Google Chrome');
    expect([shown(), missing.mock.calls]).toEqual([['Google Chrome'], [['Google Chrome']]]);

    const answered = answerNext(chrome);
    expect(await server.requestWindowClaim('Google Chrome')).toBe(true);
    await answered;
    expect(shown()).toEqual([]);
  });

  it('reaches an extension that polls with its next poll', async () => {
    const { connect, server } = await aLink();
    const edge = await connect({ transport: 'polling', browser: 'Microsoft Edge' });
    const other = await connect({ transport: 'polling', browser: 'Firefox' });
    const claim = server.requestWindowClaim('Edge');
    await Promise.all([answerNext(edge), edge.poll(), other.poll()]);
    expect(await claim).toBe(true);
    expect(other.messages.filter(({ event }) => event === 'window:claimFocus')).toEqual([]);
  });

  it('is asked about once: a newer question replaces the one before', async () => {
    const { connect, server, shown, timeOut } = await aLink();
    const chrome = await connect();
    const asked = chrome.next('window:claimFocus');
    const first = server.requestWindowClaim('Google Chrome');
    const { payload } = await asked;
    const second = server.requestWindowClaim('Google Chrome');
    expect([await first, shown()]).toEqual([false, []]);
    // This late answer belongs to the first claim.
    await chrome.claimWindow(payload.claimId);
    await timeOut();
    expect([await second, shown()]).toEqual([false, ['Google Chrome']]);
  });

  it.each([
    ['a browser without an extension', 'Firefox', '', false],
    ['Safari, whose one extension covers it', 'Safari', '', true],
    ['developer tools', 'Google Chrome', 'DevTools - example.com', true],
  ])('is settled at once for %s', async (_, browser, title, isCovered) => {
    const { connect, server, shown } = await aLink();
    await connect({ transport: 'polling' });
    expect(await server.requestWindowClaim(browser, title)).toBe(isCovered);
    expect(shown()).toEqual(isCovered ? [] : [browser]);
  });
});

it('clears the mark when another profile connects, not when the same one comes back', async () => {
  const { connect, server, shown, leaveUnclaimed } = await aLink();
  const first = await connect();
  await leaveUnclaimed('Google Chrome');
  await first.disconnect();
  await eventually(() => expect(server.hasConnectedExtensions()).toBe(false));
  await connect();
  expect(shown()).toEqual(['Google Chrome']);
  await connect();
  expect(shown()).toEqual([]);
});

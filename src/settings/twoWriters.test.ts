import type { Settings } from '@workmosaic/shared';
import { expect, it } from 'vitest';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import { runningManager } from './testing/testManager.ts';

/** Two computers of one person, with the row of their account. */
async function twoComputers(row: Partial<Settings>) {
  const clock = new JumpingClock(Date.parse('2026-03-10T08:00:00Z'));
  const start = async () => {
    const rpc = async (procedure: string, { p_data }: Record<string, unknown>) => {
      if (procedure === 'get_or_create_app_settings') return { data: structuredClone(row), error: null };
      Object.assign(row, p_data);
      return { data: null, error: null };
    };
    const options = { now: clock.now, timers: clock, hostTimezone: () => 'UTC', getBackend: () => ({ rpc }) };
    const { manager } = await runningManager(options);
    await manager.account.pullFromSupabase();
    if (manager.account.needsTransition('ann')) await manager.account.transitionToUser('ann');
    const blocked = () => manager.getSettings().static_block_list.toSorted();
    return { manager, lists: manager.lists, blocked };
  };
  const [laptop, desktop] = [await start(), await start()];
  const pass = (seconds: number) => clock.advanceTo(clock.now() + seconds * 1000);
  await pass(60);
  return { laptop, desktop, pass };
}

it.each([
  { what: 'at once', seconds: 0, alsoAdds: false },
  { what: 'at once, with another one in its place', seconds: 0, alsoAdds: true },
  { what: 'after some seconds', seconds: 5, alsoAdds: true },
])('never brings back what was removed on the other computer $what', async ({ seconds, alsoAdds }) => {
  const row = { timezone: 'UTC', static_block_list: ['old'] };
  const { laptop, desktop, pass } = await twoComputers(row);
  await laptop.lists.addToStaticBlockList('chess');
  await pass(0);
  await desktop.manager.account.pullFromSupabase();
  await pass(seconds);
  await desktop.lists.removeFromStaticBlockList('chess');
  if (alsoAdds) await desktop.lists.addToStaticBlockList('steam');
  expect(desktop.blocked()).toEqual(alsoAdds ? ['old', 'steam'] : ['old']);
  await pass(60);
  await laptop.manager.account.pullFromSupabase();
  const left = alsoAdds ? ['old', 'steam'] : ['old'];
  expect([row.static_block_list, laptop.blocked(), desktop.blocked()]).toEqual([left, left, left]);
});

it('shows with an own change of a list what the other computer has added', async () => {
  const { laptop, desktop, pass } = await twoComputers({ timezone: 'UTC', static_block_list: ['old'] });
  await laptop.lists.addToStaticBlockList('chess');
  await pass(0);
  await desktop.lists.addToStaticBlockList('steam');
  await pass(0);
  expect(desktop.blocked()).toEqual(['chess', 'old', 'steam']);
});

it('shows the day’s blocks that another computer has counted, above those that this one could not send', async () => {
  const today = '2026-03-10';
  const row = { timezone: 'UTC', last_active_day: today, today_blocked_count: 0 };
  const rpc = async (procedure: string) =>
    procedure === 'get_or_create_app_settings'
      ? { data: { ...row }, error: null }
      : { data: null, error: { message: 'fetch failed' } };
  const now = () => Date.parse(`${today}T08:00:00Z`);
  const { manager } = await runningManager({ now, hostTimezone: () => 'UTC', getBackend: () => ({ rpc }) });
  await manager.account.transitionToUser('ann');
  await manager.getCommandRouter()!.dispatch({ type: 'BLOCK_FIRED', source: 'app', url: 'https://a.com' });
  expect(manager.getSettings().today_blocked_count).toBe(1);
  // The last one was written by a computer that had counted fewer.
  for (const counted of [3, 2]) {
    row.today_blocked_count = counted;
    await manager.account.pullFromSupabase();
    expect(manager.getSettings().today_blocked_count).toBe(3);
  }
});

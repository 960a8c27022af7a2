import type { Settings } from '@workmosaic/shared';
import { beforeEach, expect, it, vi } from 'vitest';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import { runningManager } from './testing/testManager.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, method).mockImplementation(() => {});
});

/** Two computers of one person. While `isHeld`, their requests reach the row one by one, as the test says. */
async function twoComputers(row: Partial<Settings>) {
  const clock = new JumpingClock(Date.parse('2026-03-10T08:00:00Z'));
  const backend = { isHeld: false };
  const start = async () => {
    const held: (() => void)[] = [];
    const rpc = async (procedure: string, { p_data }: Record<string, unknown>) => {
      if (backend.isHeld) await new Promise<void>((resolve) => held.push(resolve));
      if (procedure === 'get_or_create_app_settings') return { data: structuredClone(row), error: null };
      Object.assign(row, p_data);
      return { data: null, error: null };
    };
    const options = { now: clock.now, timers: clock, hostTimezone: () => 'UTC', getBackend: () => ({ rpc }) };
    const { manager } = await runningManager(options);
    await manager.pullFromSupabase();
    if (manager.account.needsTransition('ann')) await manager.transitionToUser('ann');
    const blocked = () => manager.getSettings().static_block_list.toSorted();
    return { manager, lists: manager.lists, held, blocked };
  };
  const computers = [await start(), await start()];
  const pass = (seconds: number) => clock.advanceTo(clock.now() + seconds * 1000);
  await pass(60);
  return {
    laptop: computers[0],
    desktop: computers[1],
    pass,
    /** The next request that is answered is the laptop's or the desktop computer's. */
    async inOrder(order: readonly number[]) {
      for (const next of order) {
        await pass(0);
        (computers[next].held.shift() ?? computers[1 - next].held.shift())?.();
      }
      backend.isHeld = false;
      for (const { held } of computers) for (const answer of held.splice(0)) answer();
      await pass(0);
    },
    hold: () => {
      backend.isHeld = true;
    },
  };
}

it('loses nothing that two computers do to a list at once, whichever request comes first', async () => {
  const row = { timezone: 'UTC', static_block_list: ['old'] };
  const { laptop, desktop, pass, hold, inOrder } = await twoComputers(row);
  const lost: string[] = [];
  for (let order = 0; order < 32; order++) {
    const [mine, yours] = [`laptop-${order}`, `desktop-${order}`];
    await laptop.lists.addToStaticBlockList('old');
    await pass(12);
    await desktop.lists.addToStaticBlockList(`seen-${order}`);
    await pass(12);
    hold();
    void laptop.lists.addToStaticBlockList(mine);
    void desktop.lists.addToStaticBlockList(yours);
    void desktop.lists.removeFromStaticBlockList('old');
    await inOrder([0, 1, 2, 3, 4].map((step) => (order >> step) & 1));
    await pass(12);
    const all = row.static_block_list;
    if (!all.includes(mine) || !all.includes(yours) || all.includes('old'))
      lost.push(`${order}: ${all.slice(-4)}`);
  }
  expect(lost).toEqual([]);
  expect([laptop.blocked(), desktop.blocked()]).toEqual([
    row.static_block_list.toSorted(),
    row.static_block_list.toSorted(),
  ]);
}, 180_000);

it.each([
  { what: 'at once', seconds: 0, alsoAdds: false },
  { what: 'at once, with another one in its place', seconds: 0, alsoAdds: true },
  { what: 'after some seconds', seconds: 5, alsoAdds: true },
])('never brings back what was removed on the other computer $what', async ({ seconds, alsoAdds }) => {
  const row = { timezone: 'UTC', static_block_list: ['old'] };
  const { laptop, desktop, pass } = await twoComputers(row);
  await laptop.lists.addToStaticBlockList('chess');
  await pass(0);
  await desktop.manager.pullFromSupabase();
  await pass(seconds);
  await desktop.lists.removeFromStaticBlockList('chess');
  if (alsoAdds) await desktop.lists.addToStaticBlockList('steam');
  expect(desktop.blocked()).toEqual(alsoAdds ? ['old', 'steam'] : ['old']);
  await pass(60);
  await laptop.manager.pullFromSupabase();
  const left = alsoAdds ? ['old', 'steam'] : ['old'];
  expect([row.static_block_list, laptop.blocked(), desktop.blocked()]).toEqual([left, left, left]);
});

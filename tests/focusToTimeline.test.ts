import { expect, it } from 'vitest';
import type { StatsSnapshot } from '../src/bridge/channels/blocking.ts';
import { aRunningProgram } from './runningProgram.ts';

/** In the zone of the machine, which the program follows: midnight is far away wherever this runs. */
const startAt = '2026-03-10T09:00:00';

it.each(['darwin', 'win32'] as const)(
  'turns what is in front into a named stretch of the timeline on %s',
  async (os) => {
    const program = await aRunningProgram({ os, startAt });
    const { ask, desktop, mainState, window } = program;
    expect(await program.signUp('ada@example.com')).toMatchObject({ success: true });

    desktop.bringToFront({ name: 'Code', title: 'login.ts — webapp' });
    await program.live(12);
    desktop.setAtKeyboard(false);
    await program.live(30);

    const row = {
      title: 'webapp',
      local_date: '2026-03-10',
      settled: 1,
      surfaces: ['app:Code'],
      activity: [{ app: 'Code', title: 'login.ts — webapp', seconds: expect.any(Number) }],
    };
    const { authManager, taskEventStore } = mainState.services;
    const userId = authManager!.getCurrentUser()!.id;
    const stored = taskEventStore!.selectSettledSince({ userId, sinceIso: '2026-03-09T00:00:00Z' });
    expect(stored.data).toMatchObject([row]);
    // A page that is there is told; one that opens now asks.
    const told = window.pushes.filter(([channel]) => channel === 'stats:event').map(([, event]) => event);
    expect(told).toContainEqual({
      kind: 'task_inserted',
      row: expect.objectContaining({ title: row.title }),
    });
    expect(await ask('stats:getSnapshot')).toMatchObject({ userId, isPrimed: true, taskEvents: [row] });
  },
);

it('goes on with the timeline, and shows it, when the network is away for longer than a session lasts', async () => {
  const { ask, desktop, live, mainState, network, signUp } = await aRunningProgram({ startAt });
  await signUp('grace@example.com');
  const workIn = async (name: string, minutes: number) => {
    desktop.bringToFront({ name, title: 'login.ts — webapp' });
    await live(minutes);
  };
  await workIn('Code', 10);
  await workIn('Cursor', 10);
  network.isBackendReachable = false;
  await workIn('Code', 100);
  await workIn('Cursor', 1);
  // As after a restart.
  mainState.services.statsCache!.clear();
  const { taskEvents } = (await ask('stats:getSnapshot')) as StatsSnapshot;
  expect(taskEvents.map(({ title, duration_minutes }) => [title, duration_minutes])).toEqual([
    ['webapp', 100],
    ['webapp', 10],
  ]);
}, 120_000);

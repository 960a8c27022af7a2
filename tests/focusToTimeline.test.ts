import { expect, it } from 'vitest';
import type { StatsEvent } from '../src/bridge/statsEvents.ts';
import { aRunningProgram } from './runningProgram.ts';

it('turns the application in front into a named stretch of the timeline', async () => {
  const program = await aRunningProgram();
  const { desktop, mainState, window } = program;
  expect(await program.signUp('ada@example.com')).toMatchObject({ success: true });

  desktop.bringToFront({ name: 'Code', title: 'login.ts — webapp' });
  await program.live(12);
  desktop.setAtKeyboard(false);
  await program.live(30);

  const { authManager, taskEventStore } = mainState.services;
  const userId = authManager!.getCurrentUser()!.id;
  const stored = taskEventStore!.selectSettledSince({ userId, sinceIso: '2026-03-10T00:00:00Z' });
  expect(stored.data).toMatchObject([
    { title: 'Working on webapp', local_date: '2026-03-10', settled: 1, surfaces: ['app:Code'] },
  ]);
  const shown = window.pushes.flatMap(([channel, event]) =>
    channel === 'stats:event' && (event as StatsEvent).kind === 'task_inserted' ? [event] : [],
  );
  expect(shown).toMatchObject([{ row: { title: 'Working on webapp' } }]);
});

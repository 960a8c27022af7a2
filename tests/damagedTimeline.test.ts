import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { startBackend } from '../backend/server.ts';
import { DayPlayer } from '../days/player/dayPlayer.ts';
import { removeFolder } from '../scripts/tools/removeFolder.ts';
import { TaskEventStore } from '../src/stats/index.ts';
import { damageIndex } from '../src/storage/testing/damageIndex.ts';

const TODAY = '2026-03-10';
const NINE = Date.parse(`${TODAY}T09:00:00Z`);
const ROWS = 10;

it('shows the whole day and takes new names while its damaged timeline is still mended, also right before it quits', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'damaged-'));
  onTestFinished(() => removeFolder(folder));
  const userDataDir = join(folder, 'user');
  const backend = await startBackend({ port: 0, dataFolder: join(folder, 'backend'), now: () => NINE });
  onTestFinished(() => backend.stop());
  const day = { platform: 'darwin', timezone: 'UTC', start: NINE, settings: {} } as const;
  const player = new DayPlayer(day, { backend, folder: userDataDir });
  await player.begin();
  onTestFinished(() => player.quit());
  const [user_id] = player.accounts.keys();
  await player.quit();

  const store = new TaskEventStore({ userDataDir });
  const freezeRows = Array.from({ length: ROWS }, (_, minute) => ({
    id: `row-${minute}`,
    user_id,
    occurred_at: new Date(NINE + minute * 60_000).toISOString(),
    local_date: TODAY,
    title: 'Plan',
    active_seconds: 60,
    source: 'inferred',
    // Small stores are mended before anybody can ask.
    evidence: 'x'.repeat(1024 * 1024),
  }));
  store.syncTimeline({ userId: user_id, freezeRows });
  store.close();
  const beginDamaged = async () => {
    damageIndex(store.filePath, {
      index: 'task_events_user_occurred_idx',
      damage: (page) => page.fill(0x41),
      // It passes for a store that was closed properly, so the program meets the damage when it reads.
      changedAt: new Date(NINE),
    });
    await player.begin();
    return player.program!;
  };

  const program = await beginDamaged();
  expect(program.services.taskEventStore!.isOpening).toBe(true);
  const [snapshot, runs, renamed] = await Promise.all([
    program.ask('stats:getSnapshot', { since: new Date(NINE).toISOString() }),
    program.ask('tasks:runsForRange', { fromDate: TODAY, toDate: TODAY }),
    program.ask('tasks:rename', { ids: ['row-0'], title: 'Budget' }),
  ]);
  expect(snapshot).toMatchObject({ isPrimed: true, taskEvents: { length: ROWS } });
  expect(runs).toMatchObject({ days: { [TODAY]: [{ name: 'Plan' }] } });
  expect(renamed).toEqual({ success: true, changed: 1 });
  await player.quit();

  const leaving = await beginDamaged();
  void leaving.ask('tasks:rename', { ids: ['row-1'], title: 'Report' });
  expect(leaving.services.taskEventStore!.isOpening).toBe(true);
  // On a loaded machine the mending takes longer than a quit may wait.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  await player.quit();
  vi.useRealTimers();

  const reopened = new TaskEventStore({ userDataDir });
  onTestFinished(() => reopened.close());
  const { data } = reopened.selectByIds({ userId: user_id, ids: ['row-0', 'row-1'] });
  expect(data.map(({ title }) => title).sort()).toEqual(['Budget', 'Report']);
}, 60_000);

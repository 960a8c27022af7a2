import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Settings } from '@workmosaic/shared';
import { onTestFinished } from 'vitest';
import type { StatsCacheWriter } from '../../commands/collaborators.ts';
import type { Timers } from '../../utils/timers.ts';
import { DesktopSettingsManager, type SettingsManagerOptions } from '../desktopSettingsManager.ts';
import { MemoryBlockStore, MemoryTimelineStore } from './memoryStores.ts';

/** A folder of the test's own, gone when it ends. */
export function testFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'wm-settings-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** A settings manager on a folder of its own; call `initialize` to load what the test put there. */
export function testManager({ folder = testFolder(), ...options }: TestManagerOptions = {}) {
  const paths = { userData: folder, appData: folder, home: folder };
  const manager = new DesktopSettingsManager({
    app: { argv: [], env: {}, packaged: true, paths },
    cwd: folder,
    ...options,
  });
  // A write still under way would fail on the folder that is gone.
  onTestFinished(() => manager.persistChanges());
  const path = join(folder, 'workmosaic-settings.json');
  const stored = (): Settings => JSON.parse(readFileSync(path, 'utf8'));
  return { manager, folder, path, stored };
}

export type TestManagerOptions = Partial<SettingsManagerOptions> & { folder?: string };

/** The timers of one process: once it was killed, none of them runs any more. */
export function timersUntilKilled(timers: Timers, isKilled: () => boolean): Timers {
  const inLife = (run: () => void) => () => {
    if (!isKilled()) run();
  };
  return {
    after: (delayMs, run) => timers.after(delayMs, inLife(run)),
    every: (periodMs, run) => timers.every(periodMs, inLife(run)),
  };
}

/** A signed-in person, as far as the settings look. */
export const signedInAs = (id: string | null) => ({
  ensureValidToken: async () => id !== null,
  getSession: () => (id === null ? null : { user: { id } }),
});

/**
 * A loaded manager with all services around it. `reached` lists what each of them was told, in order; the
 * backend accepts every write.
 */
export async function runningManager({ userId = 'ann', ...options }: RunningManagerOptions = {}) {
  const reached: unknown[][] = [];
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      void reached.push([name, ...args]);
  const rpc = async (procedure: string, args: Record<string, unknown>) => {
    reached.push([procedure, args.p_data]);
    return { data: null, error: null };
  };
  const test = testManager({ getBackend: () => ({ rpc }), ...options });
  const { manager } = test;
  await manager.initialize();
  const extensions = { size: 1 };
  manager.setAuthManager(signedInAs(userId));
  manager.setMainWindow({ push: (channel, ...payload) => note(channel)(...payload) });
  manager.setLocalServer({
    connectedClients: extensions,
    _notifyWindowsOfSettings: note('window'),
    broadcastSettingsChange: note('extensions'),
  });
  const cacheOperations = [
    'clear',
    'appendTaskEvent',
    'replaceTaskTail',
    'removeTaskEvent',
    'appendBlockEvent',
    'incrementLifetime',
    'upsertUnblockDay',
  ] satisfies (keyof StatsCacheWriter)[];
  manager.setStatsCache(
    Object.fromEntries(cacheOperations.map((name) => [name, note(name)])) as unknown as StatsCacheWriter,
  );
  const timeline = new MemoryTimelineStore();
  manager.setTaskEventStore(timeline);
  manager.setBlockStore(new MemoryBlockStore());
  return { ...test, reached, extensions, timeline };
}

export type RunningManagerOptions = TestManagerOptions & { userId?: string | null };

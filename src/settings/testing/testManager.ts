import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Settings } from '@workmosaic/shared';
import { onTestFinished } from 'vitest';
import type { PushTarget, StatsCacheWriter, SurroundingServices } from '../../commands/collaborators.ts';
import { MemoryBlockStore, MemoryTimelineStore } from '../../commands/testing/memoryStores.ts';
import type { Timers } from '../../utils/timers.ts';
import { DesktopSettingsManager, type SettingsManagerOptions } from '../desktopSettingsManager.ts';

/** A folder of the test's own, gone when it ends. */
export function testFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'wm-settings-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** A settings manager on a folder of its own; call `initialize` to load what the test put there. */
export function testManager({ folder = testFolder(), ...options }: TestManagerOptions = {}) {
  const paths = { userData: folder, appData: folder, home: folder };
  const services = {} as Mutable<SurroundingServices>;
  const manager = new DesktopSettingsManager({
    app: { argv: [], env: {}, paths },
    services,
    getMainWindow: () => null,
    cwd: folder,
    ...options,
  });
  // A write still under way would fail on the folder that is gone.
  onTestFinished(() => manager.persistChanges());
  const path = join(folder, 'workmosaic-settings.json');
  const stored = (): Settings => JSON.parse(readFileSync(path, 'utf8'));
  return { manager, services, folder, path, stored };
}

type Mutable<Type> = { -readonly [Key in keyof Type]: Type[Key] };

export type TestManagerOptions = Partial<Omit<SettingsManagerOptions, 'services'>> & { folder?: string };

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
  const window: PushTarget = { push: (channel, ...payload) => note(channel)(...payload) };
  const test = testManager({ getBackend: () => ({ rpc }), getMainWindow: () => window, ...options });
  const { manager, services } = test;
  await manager.initialize();
  const extensions = { size: 1 };
  const cacheOperations = [
    'clear',
    'appendTaskEvent',
    'replaceTaskTail',
    'removeTaskEvent',
    'appendBlockEvent',
    'incrementLifetime',
    'upsertUnblockDay',
  ] satisfies (keyof StatsCacheWriter)[];
  const timeline = new MemoryTimelineStore();
  const ledger = new MemoryBlockStore();
  Object.assign(services, {
    authManager: signedInAs(userId),
    localServer: {
      isRunning: true,
      connectedClients: extensions,
      _notifyWindowsOfSettings: note('window'),
      broadcastSettingsChange: note('extensions'),
    },
    statsCache: Object.fromEntries(
      cacheOperations.map((name) => [name, note(name)]),
    ) as unknown as StatsCacheWriter,
    taskEventStore: timeline,
    blockStore: ledger,
  } satisfies Partial<SurroundingServices>);
  return { ...test, window, reached, extensions, timeline, ledger };
}

export type RunningManagerOptions = TestManagerOptions & { userId?: string | null };

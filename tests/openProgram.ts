import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { startBackend } from '../backend/server.ts';
import { Network } from '../days/player/network.ts';
import { removeFolder } from '../scripts/tools/removeFolder.ts';
import { zoneAt } from '../scripts/tools/zoneAt.ts';
import { startWorkmosaic } from '../src/main/start.ts';
import { startTestWorkbench } from '../src/platform/workbench/testing/startTestWorkbench.ts';
import { pageValues } from '../src/utils/appConfig.ts';
import { JumpingClock } from '../src/utils/testing/jumpingClock.ts';
import { buildTestPages } from './mainWindowPages.ts';
import { aPerson } from './mainWindowPerson.ts';

/** The program as people see it: in a browser's window, with a desktop on which somebody works. */
export async function anOpenProgram(os: 'darwin' | 'win32' = 'darwin', { startsAgoMs = 0 } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'main-window-'));
  onTestFinished(() => removeFolder(folder));
  // The whole day of the test is the browser's today.
  const zone = zoneAt(12);
  vi.stubEnv('TZ', zone);
  let now = Date.now;
  const hosting = { dataFolder: join(folder, 'backend'), now: () => now() };
  const backend = await startBackend({ port: 0, ...hosting });
  onTestFinished(() => backend.stop());
  const clock = new JumpingClock(now() - startsAgoMs, new Network(backend).isBusy);
  now = clock.now;
  const pagesFolder = await buildTestPages();

  const start = async (computer = 'computer') => {
    const { workbench } = await startTestWorkbench({
      os,
      dataFolder: join(folder, computer),
      pagesFolder,
      pageValues: pageValues(),
      clock,
    });
    workbench.desktop.setTimeZone(zone);
    const program = startWorkmosaic(workbench.platform, { clock, extensionPorts: [0] })!;
    let stopped: Promise<void> | undefined;
    const stop = () => {
      stopped ??= program.stop().finally(() => workbench.close());
      return stopped;
    };
    onTestFinished(stop);
    await program.started;
    const { desktop, desk, windows } = workbench;
    return { workbench, program, desktop, desk, window: windows[0], person: aPerson(windows[0]), stop };
  };

  const first = await start();
  return {
    ...first,
    backend,
    /** Lets time pass around the program; the page lives in the browser's own time. */
    live: (minutes: number) => clock.advanceTo(clock.now() + minutes * 60_000),
    restart: () => first.stop().then(() => start()),
    /** Answers how the backend comes back, at the same address and with all that it had stored. */
    async stopBackend() {
      await backend.stop();
      return async () => {
        const again = await startBackend({ port: Number(new URL(backend.url).port), ...hosting });
        onTestFinished(() => again.stop());
      };
    },
    clock,
    /** Switches a computer of that name on, on the same backend. Only one can run at a time. */
    start,
  };
}

export type OpenProgram = Awaited<ReturnType<typeof anOpenProgram>>;

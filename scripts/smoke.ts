import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as delay } from 'node:timers/promises';
import { LOCAL_BACKEND_URL } from '@workmosaic/shared';
import { startProgram } from './tools/runningProgram.ts';

/**
 * Starts the program as a newcomer does, waits for its window, closes it, has a second start bring it back, and
 * quits completely from the tray's menu.
 */
const LIMIT_MS = 240_000;
const TRIES = 300;
const RETRY_MS = 200;

async function playThrough(): Promise<void> {
  const program = await startProgram({ log: console.log });
  const tooLong = setTimeout(() => void program.stop(), LIMIT_MS);
  try {
    const { windows, tray } = await program.waitFor(
      (state) => state.tray.items.length > 0 && state.windows.some(({ paintedAtMs }) => paintedAtMs),
    );
    // What is painted first is only the page's "Loading...", which needs none of its code.
    await succeeds(async () => {
      if (!(await program.heading(windows[0].id))) throw new Error('The window shows no page');
    });
    // Nobody can sign in without the local backend, which starts beside the program and may take a moment longer.
    await succeeds(() => fetch(LOCAL_BACKEND_URL));

    await program.act({ do: 'closeWindow', id: windows[0].id });
    await program.waitFor((state) => state.windows[0]?.state === 'hidden');

    const env = { ...process.env, WORKBENCH_DATA: program.dataFolder };
    // Not `spawnSync`: connections to the first program may end meanwhile, and a blocked process would not notice and
    // use them again.
    const second = spawn(process.execPath, ['scripts/start.mjs'], {
      env,
      stdio: 'inherit',
      timeout: LIMIT_MS,
    });
    const [status] = await once(second, 'exit');
    if (status !== 0) throw new Error(`A second start ended with code ${status}`);
    await program.waitFor((state) => state.windows[0]?.state === 'shown');

    await program.act({ do: 'tray', path: [tray.items.findIndex(({ label }) => label.startsWith('Quit'))] });
    const code = await program.ended;
    if (code !== 0) throw new Error(`It ended with code ${code}`);
  } finally {
    clearTimeout(tooLong);
    await program.stop();
  }
}

async function succeeds(attempt: () => Promise<unknown>): Promise<void> {
  for (let tries = 1; ; tries++) {
    const failure = await attempt().then(
      () => null,
      (error: Error) => error,
    );
    if (!failure) return;
    if (tries === TRIES) throw failure;
    await delay(RETRY_MS);
  }
}

await playThrough();
console.log('The program came up, showed its window, came back for a second start, and quit.');

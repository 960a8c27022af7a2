import { spawn } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import type { ControlAction, ControlState } from '../src/platform/workbench/control/controlState.ts';
import { removeFolder } from './tools/removeFolder.ts';

/** Starts the program as a newcomer does, waits for its window, and quits it completely from the tray's menu. */
const LIMIT_MS = 120_000;
const dataFolder = mkdtempSync(join(tmpdir(), 'workmosaic-smoke-'));
const program = spawn(process.execPath, ['scripts/start.mjs'], {
  env: { ...process.env, WORKBENCH_DATA: dataFolder },
  stdio: ['ignore', 'pipe', 'inherit'],
});
const ended = new Promise<number | null>((resolve) => program.on('exit', resolve));
const tooLong = setTimeout(() => fail(`nothing more happened within ${LIMIT_MS / 1000} s`), LIMIT_MS);

function fail(reason: string): never {
  console.error(`The program did not come up as it should: ${reason}.`);
  program.kill('SIGKILL');
  process.exit(1);
}

async function findControlPage(): Promise<string> {
  for await (const line of createInterface(program.stdout)) {
    console.log(line);
    const address = /http:\/\/127\.0\.0\.1:\d+\/[\w-]+\//.exec(line)?.[0];
    if (address) return address;
  }
  return fail('it ended at once');
}

async function waitForState(url: string, isReached: (state: ControlState) => boolean): Promise<ControlState> {
  const { body } = await fetch(`${url}state`);
  const events = Readable.fromWeb(body as ReadableStream);
  // The program's end is no fault of this stream.
  events.on('error', () => undefined);
  for await (const line of createInterface(events)) {
    const state = line.startsWith('data: ') ? (JSON.parse(line.slice(6)) as ControlState) : null;
    if (!state || !isReached(state)) continue;
    events.destroy();
    return state;
  }
  return fail('it ended before its window was there');
}

const url = await findControlPage();
program.stdout.on('data', (text) => process.stdout.write(text));
const state = await waitForState(
  url,
  ({ windows, tray }) => tray.items.length > 0 && windows.some((window) => window.isLoaded),
);
const quit = state.tray.items.findIndex(({ label }) => label.startsWith('Quit'));
await fetch(`${url}do`, {
  method: 'POST',
  body: JSON.stringify({ do: 'tray', path: [quit] } satisfies ControlAction),
});
const code = await ended;
clearTimeout(tooLong);
await removeFolder(dataFolder);
if (code !== 0) fail(`it ended with code ${code}`);
console.log('The program came up, showed its window, and quit.');

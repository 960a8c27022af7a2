import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { controlPageAt } from './controlPage.ts';
import { removeFolder } from './removeFolder.ts';

export interface StartOptions {
  /** Kept over several starts; by default one of its own, which goes with the program. */
  dataFolder?: string;
  /** What is started; by default what `npm start` runs. */
  script?: string;
  log?: (line: string) => void;
}

/** Starts the whole program on the workbench, and plays its computer through the control page. */
export async function startProgram({ dataFolder, script, log = () => undefined }: StartOptions = {}) {
  const folder = dataFolder ?? mkdtempSync(join(tmpdir(), 'workmosaic-run-'));
  const startedMs = Date.now();
  const program = spawn(process.execPath, [script ?? 'scripts/start.mjs'], {
    env: { ...process.env, WORKBENCH_DATA: folder },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const ended = once(program, 'exit').then(([code]) => code as number | null);
  const url = await new Promise<string>((resolve, reject) => {
    createInterface(program.stdout).on('line', (line) => {
      log(line);
      const address = /http:\/\/127\.0\.0\.1:\d+\/[\w-]{16,}\//.exec(line)?.[0];
      if (address) resolve(address);
    });
    void ended.then((code) => reject(new Error(`The program ended with code ${code} before it was there`)));
  });

  return {
    startedMs,
    dataFolder: folder,
    ended,
    ...controlPageAt(url),
    /** Ends the program, whatever state it is in. */
    async stop(): Promise<void> {
      program.kill('SIGKILL');
      await ended;
      if (!dataFolder) await removeFolder(folder);
    },
  };
}

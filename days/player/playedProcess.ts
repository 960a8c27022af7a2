import { type ChildProcess, fork } from 'node:child_process';
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { buildBackground } from '../../scripts/build.ts';

const root = resolve(import.meta.dirname, '../..');

export interface PlayedProcess {
  start(options: object, nodeOptions?: string[]): ChildProcess;
  /** Has to be called once no process runs any more. */
  remove(): void;
}

const MODULES = {
  interruptedDay: 'days/player/interruptedDay.ts',
  measuredDays: 'days/player/measuredDays.ts',
  randomLife: 'days/random/randomLife.ts',
};

/** One of the modules as a process of its own, packed as the program is, so that it starts and runs as fast. */
export async function packPlayedProcess(name: keyof typeof MODULES): Promise<PlayedProcess> {
  const folder = mkdtempSync(join(tmpdir(), `${name}-`));
  writeFileSync(join(folder, 'package.json'), '{ "type": "module" }');
  symlinkSync(join(root, 'node_modules'), join(folder, 'node_modules'), 'junction');
  await buildBackground({ [name]: MODULES[name] }, folder);
  let started = 0;
  return {
    start(options, nodeOptions = []) {
      const given = join(folder, `options${started++}.json`);
      writeFileSync(given, JSON.stringify(options));
      return fork(join(folder, `${name}.js`), [given], { execArgv: nodeOptions });
    },
    remove: () => rmSync(folder, { recursive: true, force: true }),
  };
}

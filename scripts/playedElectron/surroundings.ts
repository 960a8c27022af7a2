import childProcess from 'node:child_process';
import Module, { syncBuiltinESMExports } from 'node:module';
import os from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';

/**
 * Loaded before anything else in each process of the packaged program: gives it the system that is played, and keeps
 * it from the real one. It finds none of the system's tools, and can signal nobody.
 */
const { PLAYED_OS, PLAYED_RESOURCES = '' } = process.env;
if (!PLAYED_OS) throw new Error('PLAYED_OS says which system is played');
Object.defineProperty(process, 'platform', { value: PLAYED_OS });
Object.assign(os, { release: () => (PLAYED_OS === 'darwin' ? '24.3.0' : '10.0.26100') });

const NO_TOOL = '/nowhere/no-such-tool';
/** The program that tells a Mac's application in front, where it can be started: nothing in an archive can. */
const UNPACKED = 'app.asar.unpacked';
const WINDOW_READER = join(PLAYED_RESOURCES, UNPACKED, 'node_modules', 'get-windows', 'main');

/** What every way of starting a program without waiting for it comes down to; its own processes may start. */
const started = childProcess.ChildProcess.prototype as unknown as {
  spawn(options: { file: string }): number;
};
const { spawn } = started;
started.spawn = function (options) {
  return spawn.call(
    this,
    [process.execPath, WINDOW_READER].includes(options.file) ? options : { ...options, file: NO_TOOL },
  );
};
const { spawnSync, execFileSync } = childProcess;
Object.assign(childProcess, {
  spawnSync: (_tool: string, ...rest: []) => spawnSync(NO_TOOL, ...rest),
  execFileSync: (_tool: string, ...rest: []) => execFileSync(NO_TOOL, ...rest),
  execSync: () => execFileSync(NO_TOOL),
});
syncBuiltinESMExports();

/** Electron starts what lies outside the archive instead, but only once CommonJS has asked for the module. */
const modules = Module as unknown as { _load(name: string, ...rest: unknown[]): unknown };
const { _load: load } = modules;
const { execFile } = childProcess;
modules._load = (name, ...rest) => {
  if (/^(node:)?child_process$/.test(name) && childProcess.execFile === execFile) {
    const outside = (file: string) => file.replace(/\bapp\.asar(?=[\\/])/, UNPACKED);
    const patched = (file: string, ...args: []) => execFile(outside(file), ...args);
    const promised = promisify(execFile);
    Object.assign(patched, {
      [promisify.custom]: (file: string, ...args: []) => promised(outside(file), ...args),
    });
    Object.assign(childProcess, { execFile: patched });
  }
  return load(name, ...rest);
};

process.kill = () => {
  throw Object.assign(new Error('kill ESRCH'), { code: 'ESRCH' });
};

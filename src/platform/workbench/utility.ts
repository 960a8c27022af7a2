import { fork } from 'node:child_process';
import type { UtilityHost } from '../platform.ts';

/** Gives the child the port that the desktop shell's utility processes have. */
const parentPort = `data:text/javascript,${encodeURIComponent(`
  process.parentPort = {
    on: (event, listener) => process.on('message', (data) => event === 'message' && listener({ data })),
    postMessage: (message) => process.send(message, () => undefined),
  };`)}`;

export function createUtilityHost(onCrash: (exitCode: number) => void): UtilityHost {
  return {
    os: process.platform,
    fork(modulePath, { args = [] } = {}) {
      // The played time zone, and what Windows needs to start anything; no other variable of the real machine.
      const env = { TZ: process.env.TZ, SystemRoot: process.env.SystemRoot };
      // A source file needs what loads them here.
      const loaders = modulePath.endsWith('.ts') ? process.execArgv : [];
      const child = fork(modulePath, args, {
        env,
        execArgv: [...loaders, '--import', parentPort],
        serialization: 'advanced',
      });
      let killed = false;
      child.on('exit', (code) => {
        if (!killed && code !== 0) onCrash(code ?? -1);
      });
      // Without a process id it never started; any other error is a message to one that has just ended.
      child.on('error', () => child.pid === undefined && child.emit('exit', -1));
      return {
        post: (message) => void child.send(message as object),
        onMessage(listener) {
          child.on('message', listener);
          return () => child.off('message', listener);
        },
        onExit(listener) {
          const exited = (code: number | null) => listener(code ?? -1);
          child.on('exit', exited);
          return () => child.off('exit', exited);
        },
        kill() {
          killed = true;
          child.kill();
        },
      };
    },
  };
}

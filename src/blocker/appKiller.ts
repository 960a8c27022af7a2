import { literalPattern, messageOf, ONE_MINUTE_MS } from '@workmosaic/shared';
import type { OsName, SystemTools, ToolOptions } from '../platform/platform.ts';
import type { RunningApps } from '../sensing/index.ts';
import { logToFile } from '../utils/logToFile.ts';
import { killProcess } from '../utils/runCommand.ts';
import { isOwnProgram } from './ownNames.ts';

/** `kill` reads a 32-bit number: a larger one wraps round, perhaps to -1, which is every process of the person. */
const LARGEST_PID = 2 ** 31 - 1;
/** Far beyond the system's own limit, so that a question about unsaved work is never cut short from here. */
const QUIT_LIMIT_MS = 10 * ONE_MINUTE_MS;

/**
 * What `osascript` reports when the person keeps the application open, hasn't answered it yet, or has seen it end before
 * the request arrived.
 */
const NO_REFUSAL = /\((?:-128|-1712|-600|-609)\)/;

interface AppKillerNeeds {
  os: OsName;
  tools: Pick<SystemTools, 'run'>;
  ownPid: number;
  processesOf: RunningApps['processesOf'];
}

export type AppKiller = ReturnType<typeof createAppKiller>;

/** The name is an argument of the run and never part of the script; after `--` it can't be an option either. */
const tellApplication = (command: 'quit' | 'activate', appName: string) => [
  ...['on run argv', `tell application (item 1 of argv) to ${command}`, 'end run'].flatMap((line) => [
    '-e',
    line,
  ]),
  '--',
  appName,
];

/** The only place that ends other applications. None of its operations fails; false is the system's refusal. */
export function createAppKiller({ os, tools, ownPid, processesOf }: AppKillerNeeds) {
  const mayEnd = (pid: number | null | undefined): pid is number =>
    typeof pid === 'number' && Number.isInteger(pid) && pid > 1 && pid <= LARGEST_PID && pid !== ownPid;

  /** Null once it has succeeded. */
  async function failureOf(failure: string, tool: string, args: string[], options?: ToolOptions) {
    try {
      await killProcess(tools, tool, args, options);
      return null;
    } catch (error) {
      logToFile(`[appKiller] ${failure}: ${messageOf(error)}`);
      return messageOf(error);
    }
  }

  const askToQuit = (appName: string) =>
    failureOf(`osascript quit failed for ${appName}`, 'osascript', tellApplication('quit', appName), {
      timeoutMs: QUIT_LIMIT_MS,
    });

  const signal = async (name: '-TERM' | '-9', pid: number | null | undefined) =>
    mayEnd(pid) &&
    (await failureOf(`kill ${name} failed for pid ${pid}`, 'kill', [name, String(pid)])) === null;

  /** One that can't be signalled is ended by its very name, but only while its process is there. */
  async function endBySignal(name: '-TERM' | '-9', pid: number | null, appName: string) {
    if (!mayEnd(pid)) return false;
    if ((await signal(name, pid)) || (await processesOf(appName, pid))?.length === 0) return true;
    if (appName.trim() === '' || isOwnProgram(appName)) return false;
    const options = [name, '-x', '--', literalPattern(appName)];
    return (await failureOf(`pkill failed for ${appName}`, 'pkill', options)) === null;
  }

  async function taskkill(pid: number | null | undefined, appName: string, ...options: string[]) {
    const processes = mayEnd(pid) ? await processesOf(appName, pid) : null;
    if (!processes) logToFile(`[appKiller] No process to end for ${appName} (pid ${pid})`);
    const attempts = (processes ?? [])
      .filter(mayEnd)
      .map((each) =>
        failureOf(`taskkill failed for pid ${each}`, 'taskkill', ['/PID', String(each), ...options]),
      );
    return processes?.length === 0 || (await Promise.all(attempts)).includes(null);
  }

  return {
    /**
     * Ends an application on sight, also one that would rather stay. A Mac asks it first, for as long as it takes,
     * and lets nobody but the person refuse.
     */
    async quitOrKillApp(appName: string, pid?: number | null): Promise<boolean> {
      if (os === 'win32') return taskkill(pid, appName, '/F');
      if (os !== 'darwin') return signal('-TERM', pid);
      if (pid === ownPid) return false;
      void askToQuit(appName).then(
        async (failure) => failure === null || (await signal('-TERM', pid)) || signal('-9', pid),
      );
      return true;
    },
    /** The application may answer with a question about unsaved work. Nothing that forces stands behind this. */
    async killAppGraceful(pid: number | null, appName: string): Promise<boolean> {
      if (os === 'win32') return taskkill(pid, appName);
      if (os !== 'darwin') return endBySignal('-TERM', pid, appName);
      if (pid === ownPid) return false;
      const failure = await askToQuit(appName);
      return failure === null || NO_REFUSAL.test(failure);
    },
    killAppForce: (pid: number | null, appName: string): Promise<boolean> =>
      os === 'win32' ? taskkill(pid, appName, '/T', '/F') : endBySignal('-9', pid, appName),
    /** Only macOS needs this: elsewhere the focus returns by itself when a window goes. */
    async activateApp(appName: string): Promise<void> {
      if (os === 'darwin')
        await tools.run('osascript', tellApplication('activate', appName)).catch(() => undefined);
    },
  };
}

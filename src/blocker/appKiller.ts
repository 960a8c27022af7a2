import { literalPattern, messageOf, ONE_MINUTE_MS } from '@workmosaic/shared';
import type { OsName, SystemTools, ToolOptions } from '../platform/platform.ts';
import { logToFile } from '../utils/logToFile.ts';
import { killProcess } from '../utils/runCommand.ts';
import { isOwnProgram } from './ownNames.ts';

/** `kill` reads a 32-bit number: a larger one wraps round, perhaps to -1, which is every process of the person. */
const LARGEST_PID = 2 ** 31 - 1;
/** Far beyond the system's own limit, so that a question about unsaved work is never cut short from here. */
const QUIT_LIMIT_MS = 10 * ONE_MINUTE_MS;

interface AppKillerNeeds {
  os: OsName;
  tools: Pick<SystemTools, 'run'>;
  ownPid: number;
  /** Whether the process also holds the windows of other applications, as one on Windows does for packaged ones. */
  isSharedHost(pid: number): boolean;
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

/** The only place that ends other applications. None of its operations fails. */
export function createAppKiller({ os, tools, ownPid, isSharedHost }: AppKillerNeeds) {
  const mayEnd = (pid: number | null | undefined): pid is number =>
    typeof pid === 'number' &&
    Number.isInteger(pid) &&
    pid > 1 &&
    pid <= LARGEST_PID &&
    pid !== ownPid &&
    !isSharedHost(pid);

  async function succeeds(failure: string, tool: string, args: string[], options?: ToolOptions) {
    try {
      await killProcess(tools, tool, args, options);
      return true;
    } catch (error) {
      logToFile(`[appKiller] ${failure}: ${messageOf(error)}`);
      return false;
    }
  }

  const signal = (name: '-TERM' | '-9', pid: number, failed = 'failed') =>
    succeeds(`kill ${name} ${failed} for pid ${pid}`, 'kill', [name, String(pid)]);

  const taskkill = (pid: number, ...options: string[]) =>
    succeeds(`taskkill failed for pid ${pid}`, 'taskkill', ['/PID', String(pid), ...options]);

  const isGone = (pid: number) =>
    tools.run('ps', ['-p', String(pid)]).then(
      ({ code }) => code === 1,
      () => false,
    );

  async function end(pid: number, appName: string, byForce: boolean): Promise<boolean> {
    if (!mayEnd(pid)) return false;
    if (os === 'win32') return byForce ? taskkill(pid, '/T', '/F') : taskkill(pid, '/T');
    if ((await signal(byForce ? '-9' : '-TERM', pid)) || (await isGone(pid))) return true;
    if (appName.trim() === '' || isOwnProgram(appName)) return false;
    const byName = [...(byForce ? ['-9'] : []), '-x', '--', literalPattern(appName)];
    return succeeds(`pkill failed for ${appName}`, 'pkill', byName);
  }

  return {
    /** Ends an application on sight, also one that would rather stay. */
    async quitOrKillApp(appName: string, pid?: number | null): Promise<void> {
      if (pid === ownPid) return;
      if (os === 'darwin') {
        const failure = `osascript quit failed for ${appName}`;
        const script = tellApplication('quit', appName);
        if (await succeeds(failure, 'osascript', script, { timeoutMs: QUIT_LIMIT_MS })) return;
      }
      if (!mayEnd(pid)) return logToFile(`[appKiller] No process to end for ${appName} (pid ${pid})`);
      if (os === 'win32') await taskkill(pid, '/F');
      else if (!(await signal('-TERM', pid)) && os === 'darwin') await signal('-9', pid, 'also failed');
    },
    /** The application may answer with a question about unsaved work. */
    killAppGraceful: (pid: number, appName: string) => end(pid, appName, false),
    killAppForce: (pid: number, appName: string) => end(pid, appName, true),
    /** Only macOS needs this: elsewhere the focus returns by itself when a window goes. */
    async activateApp(appName: string): Promise<void> {
      if (os === 'darwin')
        await tools.run('osascript', tellApplication('activate', appName)).catch(() => undefined);
    },
  };
}

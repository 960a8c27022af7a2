import { spawn } from 'node:child_process';
import { release } from 'node:os';
import { Emitter, preventable } from '../emitter.ts';
import type { AppHost, OsName, PageAsset, PageProcessDeath, QuitRequest } from '../platform.ts';
import { processErrors } from '../processErrors.ts';
import type { InstanceLock } from './instanceLock.ts';
import type { PlayedHome } from './playedHome.ts';

interface AppEvents {
  openUrl: string;
  secondLaunch: string[];
  activate: undefined;
  allWindowsClosed: undefined;
  quitRequest: QuitRequest;
  pageProcessGone: PageProcessDeath;
  childProcessGone: { type: string; reason: string; exitCode: number };
}

export interface AppNeeds {
  os: OsName;
  version: string;
  dataFolder: string;
  programFolder: string;
  home: PlayedHome;
  readTimeZone(): Promise<string | null>;
  argv: readonly string[];
  lock: InstanceLock;
  pageSchemes: Map<string, (url: string) => Promise<PageAsset | null>>;
  /** Closes the windows as a quit does; false when one refuses. */
  closeWindows(): boolean;
  /** Ends what this process started. */
  release(): void;
}

/** Product versions that belong to the played systems; features ask for them. */
const osVersions: Partial<Record<OsName, string>> = { darwin: '15.3', win32: '10.0.26100' };

export function createAppHost(needs: AppNeeds) {
  const { os, version, argv, lock, dataFolder, programFolder } = needs;
  const events = new Emitter<AppEvents>();
  const executable = process.execPath;

  const exit = (code: number): never => {
    needs.release();
    process.exit(code);
  };

  const quit = () => {
    const request = preventable({});
    events.emit('quitRequest', request.detail);
    if (!request.isPrevented() && needs.closeWindows()) exit(0);
  };

  const host: AppHost = {
    os,
    osVersion: osVersions[os] ?? release(),
    version,
    packaged: false,
    argv,
    env: needs.home.env,
    openedAtLogin: argv.includes('--opened-at-login'),
    paths: {
      userData: dataFolder,
      ...needs.home.paths,
      resources: programFolder,
      executable,
    },
    timeZone: needs.readTimeZone,
    whenReady: () => new Promise((resolve) => setImmediate(resolve)),
    requestSingleInstance: () => lock.acquire(argv),
    onSecondLaunch(listener) {
      const stops = [lock.onSecondLaunch(listener), events.on('secondLaunch', listener)];
      return () => stops.forEach((stop) => void stop());
    },
    onOpenUrl: (listener) => events.on('openUrl', listener),
    onActivate: (listener) => events.on('activate', listener),
    onAllWindowsClosed: (listener) => events.on('allWindowsClosed', listener),
    onQuitRequest: (listener) => events.on('quitRequest', listener),
    quit,
    exit,
    relaunch({ args } = {}) {
      process.once('exit', () => {
        const again = [...process.execArgv, ...(args ?? process.argv.slice(1))];
        spawn(process.execPath, again, { stdio: 'inherit', detached: true }).unref();
      });
    },
    servePages: (scheme, handler) => void needs.pageSchemes.set(scheme, handler),
    onPageProcessGone: (listener) => events.on('pageProcessGone', listener),
    onChildProcessGone: (listener) => events.on('childProcessGone', listener),
    ...processErrors,
    inApplicationsFolder: () => true,
    moveToApplicationsFolder: () => false,
    // What the person's system would do with these has no counterpart in a browser.
    setAppUserModelId: () => undefined,
    registerUrlScheme: () => undefined,
    disableHardwareAcceleration: () => undefined,
    startLocalCrashDumps: () => undefined,
    removeApplicationMenu: () => undefined,
    setActivationPolicy: () => undefined,
    stealFocus: () => undefined,
  };
  return {
    host,
    events,
    /** As when another program opens an address of this one's scheme. */
    openAddress(url: string): void {
      if (os === 'darwin') events.emit('openUrl', url);
      else events.emit('secondLaunch', [executable, url]);
    },
  };
}

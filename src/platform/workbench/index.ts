import { mkdirSync } from 'node:fs';
import { Emitter } from '../emitter.ts';
import type { AppHost, AppWindow, Bounds, OsName, PageAsset, Platform } from '../platform.ts';
import { createAppHost } from './appHost.ts';
import { Browser, profileFolder } from './browser.ts';
import { createControlServer, readControlPlace, writeControlPlace } from './control/controlServer.ts';
import { Desk } from './desk.ts';
import { findChromium } from './findChromium.mjs';
import { InstanceLock } from './instanceLock.ts';
import type { ScreenFacts } from './messages.ts';
import { NetworkCable } from './network.ts';
import { createShell } from './outsidePrograms.ts';
import { PAGES_HOST, servePageFiles } from './pageServer.ts';
import { createScriptedAddon } from './scriptedAddons.ts';
import { ScriptedDesktop } from './scriptedDesktop.ts';
import { createFileKeyEncryption } from './secrets.ts';
import { placeStarterApplications } from './starterApplications.ts';
import { createStartupEntries } from './startupEntries.ts';
import { createUtilityHost } from './utility.ts';
import { type WindowNeeds, WorkbenchWindow } from './window.ts';

export interface WorkbenchOptions {
  /** The system that the program is to find itself on. */
  os: OsName;
  version: string;
  /** Everything that the program and its browser keep. */
  dataFolder: string;
  /** The program's own folder, with its icons. */
  programFolder: string;
  /** The built pages. */
  pagesFolder: string;
  /** The built script that gives a page `desktopAPI`. */
  bridgeScript: string;
  /** The built control page. */
  controlFolder: string;
  argv?: readonly string[];
  /** Starts the browser at once instead of with the first window. */
  expectWindow?: boolean;
  /** Without a display nobody sees the windows; by default the environment tells. */
  headless?: boolean;
  /** The browser's program; by default the one found on this machine. */
  chromium?: string;
  screen?: { width: number; height: number };
  /** The time in which the scripted desktop counts idle seconds. */
  clock?: { now(): number };
}

export interface Workbench {
  readonly platform: Platform;
  /** The computer around the program, for whoever plays the person. */
  readonly desktop: ScriptedDesktop;
  /** What the program shows outside its windows. */
  readonly desk: Desk;
  readonly windows: readonly WorkbenchWindow[];
  /** Where a person plays the computer, while this process runs. */
  readonly controlUrl: string;
  /** Says where the control page is, and takes an interrupt from the terminal for the computer's shut-down. */
  attachTerminal(): void;
  /** As another program does that opens an address of the program's own scheme. */
  openAddress(url: string): void;
  /** Ends everything but this process; resolves once the browser is gone. */
  close(): Promise<void>;
}

/** A system that goes down ends a program that takes longer. */
const SHUT_DOWN_LIMIT_MS = 10_000;

type Handler = (sender: AppWindow, ...args: unknown[]) => unknown;

/** The platform on any machine with a Chromium: real pages, and a scripted desktop around them. */
export async function createWorkbench(options: WorkbenchOptions): Promise<Workbench> {
  const { os, dataFolder, programFolder, version, argv = process.argv } = options;
  const headless = options.headless ?? !hasDisplay();
  const chromium = options.chromium ?? findChromium();
  if (!chromium) throw new Error('No Chromium was found. Install one, or name its program in CHROME_PATH.');

  const lock = new InstanceLock(dataFolder);
  const isFirst = takeDataFolder(dataFolder, lock);
  const desktop = new ScriptedDesktop(os, options.clock);
  if (isFirst) placeStarterApplications(desktop);
  const desk = new Desk();
  const windows: WorkbenchWindow[] = [];
  const { port: lastPort, key } = readControlPlace(dataFolder);
  const control = createControlServer({
    desktop,
    desk,
    headless,
    windows,
    folder: options.controlFolder,
    key,
    browserCpuSeconds: () => browser.cpuSeconds(),
    openProgram: () => app.events.emit('activate', undefined),
    openAddress: (url) => app.openAddress(url),
  });
  const { port, server } = await servePageFiles(options.pagesFolder, control.answer, isFirst ? lastPort : 0);
  if (isFirst) writeControlPlace(dataFolder, { port, key });
  const controlUrl = `http://127.0.0.1:${port}/${key}/`;
  const screen = createScreen(options.screen ?? { width: 1440, height: 900 });
  const pagesOrigin = `http://${PAGES_HOST}`;
  const browser = new Browser({
    program: chromium,
    dataFolder,
    headless,
    pagesPort: port,
    windowSize: screen.size(),
  });
  // A later start ends soon; its browser would only disturb the first one's.
  if (options.expectWindow && isFirst) browser.start();

  const handlers = new Map<string, Handler>();
  const listeners = new Map<string, Handler>();
  const pageSchemes = new Map<string, (url: string) => Promise<PageAsset | null>>();
  const appearance = { prefersDark: true };
  const events = new Emitter<{ prefersDark: boolean }>();

  const cable = new NetworkCable();
  desktop.on('network', (online) => {
    cable.plug(online);
    for (const window of windows) window.adoptSurroundings();
  });
  desktop.on('timeZone', (timeZone) => {
    process.env.TZ = timeZone;
    for (const window of windows) window.adoptSurroundings();
  });

  desktop.on('power', (event) => {
    if (event === 'shutdown' && os === 'win32') endWindowsSession(windows, app.host);
  });

  const release = () => {
    server.close();
    server.closeAllConnections();
    cable.remove();
    lock.release();
    return browser.close();
  };
  const app = createAppHost({
    os,
    version,
    dataFolder,
    programFolder,
    argv,
    lock,
    pageSchemes,
    closeWindows() {
      for (const window of [...windows]) window.close();
      return windows.length === 0;
    },
    release,
  });

  let lastWindowId = 0;
  const windowNeeds: WindowNeeds = {
    browser,
    headless,
    pagesOrigin,
    bridgeScript: `(()=>{${options.bridgeScript};workmosaicBridge.install(${JSON.stringify(os)},${JSON.stringify(pagesOrigin)})})()`,
    nextId: () => ++lastWindowId,
    async answer(sender, channel, args) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      return handler(sender, ...args);
    },
    hear: (sender, channel, args) => void listeners.get(channel)?.(sender, ...args),
    pageSchemes,
    screen: screen.host.primary,
    surroundings: () => ({ online: desktop.online, timeZone: desktop.timeZone }),
    onScreen: screen.learn,
    onPrefersDark(prefersDark) {
      if (appearance.prefersDark === prefersDark) return;
      appearance.prefersDark = prefersDark;
      events.emit('prefersDark', prefersDark);
    },
    onPageGone: (death) => app.events.emit('pageProcessGone', death),
    onFocus(focused) {
      for (const window of windows) window.loseFocusTo(focused);
    },
    onBroughtBack: () => app.events.emit('activate', undefined),
    onChanged: control.showChange,
    onDestroyed(window) {
      windows.splice(windows.indexOf(window as WorkbenchWindow), 1);
      control.showChange();
      if (windows.length === 0) app.events.emit('allWindowsClosed', undefined);
    },
  };

  const platform: Platform = {
    app: app.host,
    windows: {
      create(windowOptions) {
        const window = new WorkbenchWindow(windowOptions, windowNeeds);
        windows.push(window);
        return window;
      },
      all: () => [...windows],
    },
    channels: {
      handle: (channel, handler) => void handlers.set(channel, handler),
      listen: (channel, listener) => void listeners.set(channel, listener),
    },
    tray: desk.tray,
    notices: desk.noticeHost,
    dialogs: desk.dialogs,
    shell: createShell(desk, desktop, headless),
    appearance: {
      prefersDark: () => appearance.prefersDark,
      onChange: (listener) => events.on('prefersDark', listener),
    },
    displays: screen.host,
    power: desktop.power(),
    secrets: createFileKeyEncryption(`${dataFolder}/secrets.key`),
    startupEntries: createStartupEntries(os),
    updates: {
      check: async () => null,
      onDownloaded: () => () => undefined,
      onError: () => () => undefined,
      quitAndInstall: () => undefined,
    },
    images: { fileIconPng: async () => null, resizeToPng: async () => null },
    clipboard: { writeText: (text) => desk.handOut('copied', text) },
    permissions: desktop.permissions(),
    addons: {
      load: (folder) => createScriptedAddon(folder, desktop),
      activeWindowSync: () => desktop.activeWindow(),
      readsActiveWindow: os === 'win32',
    },
    utility: createUtilityHost((exitCode) =>
      app.events.emit('childProcessGone', { type: 'Utility', reason: 'crashed', exitCode }),
    ),
  };

  return {
    platform,
    desktop,
    desk,
    windows,
    controlUrl,
    openAddress: app.openAddress,
    attachTerminal() {
      console.log(`The computer around Workmosaic, to play with: ${controlUrl}`);
      if (headless) console.log('There is no display here; that page shows the windows too.');
      for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
        let isAsked = false;
        process.on(signal, () => {
          if (isAsked) app.host.exit(1);
          isAsked = true;
          desktop.shutDown();
          setTimeout(() => app.host.exit(1), SHUT_DOWN_LIMIT_MS).unref();
        });
      }
    },
    close: release,
  };
}

/** Whether this process is the folder's first. */
function takeDataFolder(folder: string, lock: InstanceLock): boolean {
  try {
    mkdirSync(profileFolder(folder), { recursive: true });
    return lock.hold();
  } catch (error) {
    throw new Error(
      `The program keeps its data in ${folder}, and that folder cannot be used: ${(error as Error).message}.
Mend it, or name another in WORKBENCH_DATA.`,
    );
  }
}

/** Windows tells a program's windows, not the program, that the person's session ends. */
function endWindowsSession(windows: readonly WorkbenchWindow[], app: AppHost): void {
  const reasons = ['shutdown'];
  for (const window of [...windows]) window.emit('sessionQueryEnd', { reasons, prevent: () => undefined });
  for (const window of [...windows]) window.emit('sessionEnd', { reasons });
  app.quit();
}

function hasDisplay(): boolean {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

/** The display, first as given, then as the pages find it. */
function createScreen(initial: { width: number; height: number }) {
  const events = new Emitter<{ changed: undefined }>();
  let bounds: Bounds = { x: 0, y: 0, ...initial };
  let workArea = bounds;
  let scaleFactor = 1;
  return {
    size: () => initial,
    learn(facts: ScreenFacts) {
      const before = JSON.stringify(workArea);
      bounds = { x: 0, y: 0, width: facts.width, height: facts.height };
      workArea = {
        x: facts.availableX,
        y: facts.availableY,
        width: facts.availableWidth,
        height: facts.availableHeight,
      };
      scaleFactor = facts.scaleFactor;
      if (JSON.stringify(workArea) !== before) events.emit('changed', undefined);
    },
    host: {
      primary: () => ({ workArea: { ...workArea }, bounds: { ...bounds }, scaleFactor }),
      onChange: (listener: () => void) => events.on('changed', listener),
    },
  };
}

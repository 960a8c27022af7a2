import type { AppWindow, Bounds, OsName, PageAsset, Platform } from '../platform.ts';
import { createAppHost } from './appHost.ts';
import { Browser } from './browser.ts';
import { Desk } from './desk.ts';
import { Emitter } from './emitter.ts';
import { findChromium } from './findChromium.mjs';
import type { ScreenFacts } from './messages.ts';
import { createShell } from './outsidePrograms.ts';
import { PAGES_HOST, servePageFiles } from './pageServer.ts';
import { createScriptedAddon } from './scriptedAddons.ts';
import { ScriptedDesktop } from './scriptedDesktop.ts';
import { createFileKeyEncryption } from './secrets.ts';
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
  /** Resolves with the instant of the next first paint of a page. */
  nextPaint(): Promise<number>;
  close(): void;
}

type Handler = (sender: AppWindow, ...args: unknown[]) => unknown;

/** The platform on any machine with a Chromium: real pages, and a scripted desktop around them. */
export async function createWorkbench(options: WorkbenchOptions): Promise<Workbench> {
  const { os, dataFolder, programFolder, version, argv = process.argv } = options;
  const headless = options.headless ?? !hasDisplay();
  const chromium = options.chromium ?? findChromium();
  if (!chromium) throw new Error('No Chromium was found. Install one, or name its program in CHROME_PATH.');

  const desktop = new ScriptedDesktop(os, options.clock);
  const desk = new Desk();
  const { port, server } = await servePageFiles(options.pagesFolder, (_request, response) => {
    response.writeHead(404).end();
  });
  const screen = createScreen(options.screen ?? { width: 1440, height: 900 });
  const pagesOrigin = `http://${PAGES_HOST}`;
  const browser = new Browser({
    program: chromium,
    dataFolder,
    headless,
    pagesHost: PAGES_HOST,
    pagesPort: port,
    windowSize: screen.size(),
  });
  if (options.expectWindow) browser.start();

  const windows: WorkbenchWindow[] = [];
  const handlers = new Map<string, Handler>();
  const listeners = new Map<string, Handler>();
  const pageSchemes = new Map<string, (url: string) => Promise<PageAsset | null>>();
  const appearance = { prefersDark: true };
  const events = new Emitter<{ prefersDark: boolean; painted: number }>();

  const release = () => {
    browser.close();
    server.close();
  };
  const app = createAppHost({
    os,
    version,
    dataFolder,
    programFolder,
    argv,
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
    workArea: () => screen.host.primary().workArea,
    onScreen: screen.learn,
    onPrefersDark(prefersDark) {
      if (appearance.prefersDark === prefersDark) return;
      appearance.prefersDark = prefersDark;
      events.emit('prefersDark', prefersDark);
    },
    onPageGone: (death) => app.events.emit('pageProcessGone', death),
    onPainted: (_window, atMs) => events.emit('painted', atMs),
    onFocus(focused) {
      for (const window of windows) window.loseFocusTo(focused);
    },
    onDestroyed(window) {
      windows.splice(windows.indexOf(window as WorkbenchWindow), 1);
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
    startupEntries: { list: () => [], set: () => undefined, remove: () => undefined },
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
    nextPaint: () => new Promise((resolve) => events.once('painted', resolve)),
    close: release,
  };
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

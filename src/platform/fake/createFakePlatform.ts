import { join } from 'node:path';
import { Emitter, preventable } from '../emitter.ts';
import type {
  AppHost,
  AppWindow,
  Bounds,
  MenuItem,
  NoticeOptions,
  OsName,
  PageAsset,
  PageProcessDeath,
  Platform,
  QuitRequest,
  StartupEntry,
} from '../platform.ts';
import { playedHome } from '../workbench/playedHome.ts';
import { createScriptedAddons } from '../workbench/scriptedAddons.ts';
import { ScriptedDesktop } from '../workbench/scriptedDesktop.ts';
import { createPlayedTools } from '../workbench/systemTools.ts';
import { createUtilityHost } from '../workbench/utility.ts';
import { FakeWindow } from './fakeWindow.ts';

export interface FakePlatformOptions {
  os?: OsName;
  argv?: string[];
  packaged?: boolean;
  openedAtLogin?: boolean;
  userData?: string;
  /** The person's own folder; by default one inside the program's. */
  home?: string;
  version?: string;
  executable?: string;
  inApplicationsFolder?: boolean;
  workArea?: { width: number; height: number };
  /** Another instance of this person runs already. */
  isSecondInstance?: boolean;
  /** The time in which the person's idle seconds count. */
  clock?: { now(): number };
  /** One that was there before the program, and stays behind it. */
  desktop?: ScriptedDesktop;
}

interface AppEvents {
  secondLaunch: string[];
  openUrl: string;
  activate: undefined;
  allWindowsClosed: undefined;
  quitRequest: QuitRequest;
  pageProcessGone: PageProcessDeath;
  childProcessGone: { type: string; reason: string; exitCode: number };
  uncaughtException: Error;
  unhandledRejection: unknown;
  updateDownloaded: { version: string };
  updateFailed: Error;
}

/** A folder that can neither be there nor be made, so that a test without one of its own leaves no file behind. */
const NOWHERE = '/dev/null/user-data';

/**
 * A computer in memory: it notes what the program does to it, and does to the program what a test asks for. The
 * scripted desktop plays the person and their applications.
 */
export function createFakePlatform(options: FakePlatformOptions = {}) {
  const userData = options.userData ?? NOWHERE;
  const area: Bounds = { x: 0, y: 0, width: 1920, height: 1040, ...options.workArea };
  const os = options.os ?? 'darwin';
  const desktop = options.desktop ?? new ScriptedDesktop(os, options.clock);
  const { env, paths } = playedHome(os, options.home ?? join(userData, 'home'));
  const appEvents = new Emitter<AppEvents>();
  const themeEvents = new Emitter<{ change: boolean }>();
  const handlers = new Map<string, (sender: AppWindow, ...args: unknown[]) => unknown>();
  const listeners = new Map<string, (sender: AppWindow, ...args: unknown[]) => void>();
  const pageSchemes = new Map<string, (url: string) => Promise<PageAsset | null>>();
  const windows: FakeWindow[] = [];
  const state = {
    exitCode: null as number | null,
    activationPolicy: 'regular' as 'regular' | 'accessory',
    menu: [] as MenuItem[],
    notices: [] as NoticeOptions[],
    errorBoxes: [] as { title: string; detail: string }[],
    opened: [] as string[],
    clipboard: '',
    prefersDark: true,
    startupEntries: [] as StartupEntry[],
    answerDialog: 0,
    savePath: null as string | null,
  };

  const tools = createPlayedTools({ desktop, env, showAddress: (url) => void state.opened.push(url) });

  let isReady = false;
  const app: AppHost = {
    os,
    osVersion: '14.5',
    version: options.version ?? '1.0.0',
    packaged: options.packaged ?? false,
    argv: options.argv ?? [],
    env,
    // The system tells it once the launch has ended.
    get openedAtLogin() {
      return isReady && options.openedAtLogin === true;
    },
    paths: {
      userData,
      ...paths,
      resources: userData,
      executable: options.executable ?? '/fake/Workmosaic',
    },
    timeZone: () => desktop.readTimeZone(),
    async whenReady() {
      isReady = true;
    },
    requestSingleInstance: () => !options.isSecondInstance,
    onSecondLaunch: (listener) => appEvents.on('secondLaunch', listener),
    onOpenUrl: (listener) => appEvents.on('openUrl', listener),
    onActivate: (listener) => appEvents.on('activate', listener),
    onAllWindowsClosed: (listener) => appEvents.on('allWindowsClosed', listener),
    onQuitRequest: (listener) => appEvents.on('quitRequest', listener),
    quit() {
      const request = preventable({});
      appEvents.emit('quitRequest', request.detail);
      if (!request.isPrevented()) app.exit(0);
    },
    exit(code) {
      state.exitCode = code;
    },
    relaunch: () => undefined,
    setAppUserModelId: () => undefined,
    registerUrlScheme: () => undefined,
    disableHardwareAcceleration: () => undefined,
    startLocalCrashDumps: () => undefined,
    removeApplicationMenu: () => undefined,
    setActivationPolicy(policy) {
      state.activationPolicy = policy;
    },
    stealFocus: () => undefined,
    inApplicationsFolder: () => options.inApplicationsFolder ?? true,
    moveToApplicationsFolder: () => false,
    servePages: (scheme, handler) => void pageSchemes.set(scheme, handler),
    onPageProcessGone: (listener) => appEvents.on('pageProcessGone', listener),
    onChildProcessGone: (listener) => appEvents.on('childProcessGone', listener),
    onUncaughtException: (listener) => appEvents.on('uncaughtException', listener),
    onUnhandledRejection: (listener) => appEvents.on('unhandledRejection', listener),
  };

  const platform: Platform = {
    app,
    windows: {
      create(windowOptions) {
        const window = new FakeWindow(windows.length + 1, windowOptions);
        windows.push(window);
        return window;
      },
      all: () => windows.filter((window) => !window.isDestroyed()),
    },
    channels: {
      handle(channel, handler) {
        if (handlers.has(channel)) throw new Error(`'${channel}' has a handler already`);
        handlers.set(channel, handler);
      },
      listen: (channel, listener) => void listeners.set(channel, listener),
    },
    tray: {
      create: () => ({
        setMenu(items) {
          state.menu = items;
        },
        setToolTip: () => undefined,
        destroy: () => undefined,
      }),
    },
    notices: {
      isSupported: () => true,
      show(notice) {
        state.notices.push(notice);
        notice.onShow?.();
        return { close: () => undefined };
      },
    },
    dialogs: {
      // The answer comes later, as from a person.
      ask: () => Promise.resolve().then(() => state.answerDialog),
      showError: (title, detail) => void state.errorBoxes.push({ title, detail }),
      chooseSavePath: () => Promise.resolve().then(() => state.savePath),
    },
    shell: {
      openExternal: async (url) => void state.opened.push(url),
      async openPath(path) {
        state.opened.push(path);
        const application = desktop.byPath(path);
        if (application) desktop.bringToFront(application);
        return '';
      },
      revealFile: () => undefined,
    },
    appearance: {
      prefersDark: () => state.prefersDark,
      onChange: (listener) => themeEvents.on('change', listener),
    },
    displays: {
      primary: () => ({ workArea: area, bounds: area, scaleFactor: 1 }),
      onChange: () => () => undefined,
    },
    power: desktop.power(),
    secrets: {
      isAvailable: async () => true,
      encrypt: async (text) => new TextEncoder().encode(text).reverse(),
      decrypt: async (bytes) => new TextDecoder().decode(Uint8Array.from(bytes).reverse()),
    },
    startupEntries: {
      list: async () => state.startupEntries,
      set(entry) {
        const others = state.startupEntries.filter(({ name }) => name !== entry.name);
        state.startupEntries = [...others, entry];
      },
      remove(name) {
        state.startupEntries = state.startupEntries.filter((entry) => entry.name !== name);
      },
    },
    updates: {
      check: async () => null,
      onDownloaded: (listener) => appEvents.on('updateDownloaded', listener),
      onError: (listener) => appEvents.on('updateFailed', listener),
      quitAndInstall() {
        for (const window of windows) window.close();
        if (windows.every((window) => window.isDestroyed())) app.quit();
      },
    },
    images: { fileIconPng: async () => null, resizeToPng: async (image) => image },
    clipboard: {
      async writeText(text) {
        state.clipboard = text;
      },
    },
    permissions: desktop.permissions(),
    addons: createScriptedAddons(desktop),
    utility: createUtilityHost((exitCode) =>
      appEvents.emit('childProcessGone', { type: 'Utility', reason: 'crashed', exitCode }),
    ),
    tools,
  };

  return {
    platform,
    /** What the program has done to the computer so far. */
    state,
    desktop,
    windows,
    channels: () => [...handlers.keys()],
    messageChannels: () => [...listeners.keys()],
    isRunningTools: tools.isRunning,
    emit: <E extends keyof AppEvents>(event: E, detail: AppEvents[E]) => appEvents.emit(event, detail),
    setPrefersDark(prefersDark: boolean) {
      state.prefersDark = prefersDark;
      themeEvents.emit('change', prefersDark);
    },
    /** Asks as a page of the window would; arguments and answer cross by value. */
    async ask(channel: string, ...args: unknown[]): Promise<unknown> {
      const handler = handlers.get(channel);
      if (handler === undefined) throw new Error(`No handler registered for '${channel}'`);
      return structuredClone(await handler(windows.at(-1) as AppWindow, ...structuredClone(args)));
    },
    tell: (sender: AppWindow, channel: string, ...args: unknown[]) =>
      listeners.get(channel)?.(sender, ...args),
    loadAsset: async (url: string) =>
      (await pageSchemes.get(new URL(url).protocol.slice(0, -1))?.(url)) ?? null,
  };
}

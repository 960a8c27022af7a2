import {
  app,
  nativeImage,
  nativeTheme,
  powerMonitor,
  safeStorage,
  screen,
  shell,
  systemPreferences,
  utilityProcess,
} from 'electron';
import type {
  AppearanceHost,
  DisplayHost,
  ImageHost,
  PermissionChecks,
  PowerEvent,
  PowerMonitor,
  ShellHost,
  StartupEntries,
  StringEncryption,
  UtilityHost,
} from '../platform.ts';
import { onlySet } from './onlySet.ts';

export const shellHost: ShellHost = {
  openExternal: (url) => shell.openExternal(url),
  openPath: (path) => shell.openPath(path),
  revealFile: (path) => shell.showItemInFolder(path),
};

export const appearance: AppearanceHost = {
  prefersDark: () => nativeTheme.shouldUseDarkColors,
  onChange(listener) {
    const changed = () => listener(nativeTheme.shouldUseDarkColors);
    nativeTheme.on('updated', changed);
    return () => void nativeTheme.off('updated', changed);
  },
};

export const displays: DisplayHost = {
  primary: () => screen.getPrimaryDisplay(),
  onChange(listener) {
    const changed = () => listener();
    screen.on('display-added', changed);
    screen.on('display-removed', changed);
    screen.on('display-metrics-changed', changed);
    return () => {
      screen.off('display-added', changed);
      screen.off('display-removed', changed);
      screen.off('display-metrics-changed', changed);
    };
  },
};

export function createPowerMonitor(): PowerMonitor {
  const monitor: NodeJS.EventEmitter = powerMonitor;
  const heard = new Map<PowerEvent, Map<() => void, (event?: Electron.Event) => void>>();
  return {
    getSystemIdleTime: () => powerMonitor.getSystemIdleTime(),
    on(event, listener) {
      const hear = (detail?: Electron.Event) => {
        // This asks a shut-down to wait for the program's own end; it never stops it.
        if (event === 'shutdown') detail?.preventDefault();
        listener();
      };
      heard.set(event, (heard.get(event) ?? new Map()).set(listener, hear));
      monitor.on(event, hear);
    },
    removeListener(event, listener) {
      const hear = heard.get(event)?.get(listener);
      if (hear) monitor.off(event, hear);
      heard.get(event)?.delete(listener);
    },
  };
}

export const secrets: StringEncryption = {
  isAvailable: () => safeStorage.isEncryptionAvailable(),
  encrypt: (text) => safeStorage.encryptString(text),
  decrypt: (bytes) => safeStorage.decryptString(Buffer.from(bytes)),
};

/** The shell neither quotes a program's path nor understands it without quotes when it holds a blank. */
const quoted = (path: string): string => `"${path}"`;

export const startupEntries: StartupEntries = {
  list() {
    // Only entries that start this program are told: those written with quotes, then those without.
    const own = app.getPath('exe');
    const items = [quoted(own), own].flatMap((path) => app.getLoginItemSettings({ path }).launchItems ?? []);
    return [...new Map(items.map((item) => [item.name, item])).values()]
      .filter(({ scope }) => scope === 'user')
      .map(({ name, path, args, enabled }) => ({ name, path: path.replace(/^"|"$/g, ''), args, enabled }));
  },
  set: ({ name, path, args, enabled }) =>
    app.setLoginItemSettings({ openAtLogin: true, name, path: quoted(path), args, enabled }),
  remove: (name) => app.setLoginItemSettings({ openAtLogin: false, name }),
};

export const images: ImageHost = {
  async fileIconPng(path) {
    const icon = await app.getFileIcon(path, { size: 'normal' });
    return icon.isEmpty() ? null : icon.toPNG();
  },
  async resizeToPng(bytes, size) {
    const image = nativeImage.createFromBuffer(Buffer.from(bytes));
    return image.isEmpty() ? null : image.resize({ width: size, height: size, quality: 'best' }).toPNG();
  },
};

export const permissions: PermissionChecks = {
  isTrustedAccessibilityClient: () =>
    process.platform === 'darwin' && systemPreferences.isTrustedAccessibilityClient(false),
  screenCaptureStatus: () =>
    process.platform === 'darwin' ? systemPreferences.getMediaAccessStatus('screen') : 'not-determined',
};

export const utility: UtilityHost = {
  os: process.platform,
  fork(modulePath, { args, serviceName } = {}) {
    const child = utilityProcess.fork(modulePath, args, onlySet({ serviceName }));
    return {
      post: (message) => child.postMessage(message),
      onMessage(listener) {
        child.on('message', listener);
        return () => void child.off('message', listener);
      },
      onExit(listener) {
        child.on('exit', listener);
        return () => void child.off('exit', listener);
      },
      kill: () => void child.kill(),
    };
  },
};

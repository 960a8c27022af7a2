import { basename } from 'node:path';
import type { AddonFolder, NativeAddons, OsName } from '../platform.ts';
import { type ReadOptions, readWindow, recognizeWindow, walkWindow } from './playedWindows/windowReaders.ts';
import type { DesktopApplication, ScriptedDesktop } from './scriptedDesktop.ts';

/** The native add-ons' operations, answered from the scripted desktop. */
export function createScriptedAddons(desktop: ScriptedDesktop): NativeAddons {
  return {
    load: (folder) => (systemsOf[folder].includes(desktop.os) ? builders[folder](desktop) : null),
    activeWindowSync: () => desktop.activeWindow(),
    readsActiveWindow: desktop.os === 'win32',
  };
}

const systemsOf: Record<AddonFolder, readonly OsName[]> = {
  'focus-listener': ['darwin'],
  'ax-helper': ['darwin'],
  'uia-helper': ['win32'],
  'ocr-helper': ['darwin'],
  'audio-presence': ['darwin', 'win32'],
  'safari-helper': ['darwin'],
  'agent-service': ['darwin'],
};

const activation = ({ name, pid, path }: DesktopApplication) => ({ appName: name, pid, path });

const builders: Record<AddonFolder, (desktop: ScriptedDesktop) => unknown> = {
  'focus-listener'(desktop) {
    let stop = () => {};
    return {
      getFrontmostApp: () => (desktop.front ? activation(desktop.front) : null),
      start(listener: (activated: ReturnType<typeof activation>) => void) {
        stop();
        stop = desktop.on('activated', (application) => listener(activation(application)));
      },
      stop: () => stop(),
    };
  },

  'ax-helper': (desktop) => ({
    isTrusted: () => desktop.granted.accessibility,
    walkFocusedWindow: async (pid: number) => walkWindow(desktop, pid),
    async getFocusedWindowTitle(pid: number) {
      const application = desktop.byPid(pid);
      return application
        ? { ok: true, title: application.title }
        : { ok: false, title: '', error: 'no-focused-window' };
    },
    relock: async () => ({ ok: true }),
    ...watcher(desktop),
  }),

  'uia-helper': (desktop) => ({
    readFocusedWindowText: async (pid: number, options?: ReadOptions) => readWindow(desktop, pid, options),
    ...watcher(desktop),
  }),

  'ocr-helper': (desktop) => ({
    captureFocusedWindowText: async (pid: number) => recognizeWindow(desktop, pid),
  }),

  'audio-presence': (desktop) => ({
    isAvailable: () => true,
    isAppAudible: (pid: number) => desktop.byPid(pid)?.audible ?? false,
    micHolders: () =>
      [...desktop.applications.values()]
        .filter(({ holdsMicrophone }) => holdsMicrophone)
        .map(({ pid, path }) => {
          // A helper of the application holds it. Both are known by their files, which may be called otherwise than the
          // window's application.
          const name = desktop.os === 'win32' ? path : basename(path, '.app');
          return { pid: -pid, bundleId: '', name, responsiblePid: pid, responsibleName: name };
        }),
  }),

  'safari-helper': () => ({
    getExtensionState: async () => ({ found: false, enabled: false }),
    showExtensionPreferences: async () => ({
      success: false,
      error: 'Safari is not on the scripted desktop',
    }),
  }),

  'agent-service'() {
    let registered = false;
    return {
      isSupported: () => true,
      registerAgent() {
        registered = true;
        return { ok: true };
      },
      unregisterAgent() {
        registered = false;
        return { ok: true };
      },
      status: () => (registered ? 'enabled' : 'not-registered'),
      openLoginItems: () => true,
    };
  },
};

function watcher(desktop: ScriptedDesktop) {
  const watched = new Map<number, () => void>();
  const unwatch = (pid: number) => {
    watched.get(pid)?.();
    watched.delete(pid);
  };
  return {
    watch(pid: number, _phrases: string[], onSignal: (signal: string) => void) {
      unwatch(pid);
      watched.set(
        pid,
        desktop.on('signal', (signalled) => {
          if (signalled.pid === pid) onSignal(signalled.signal);
        }),
      );
    },
    unwatch,
  };
}

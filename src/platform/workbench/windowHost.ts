import { Emitter } from '../emitter.ts';
import type { AppearanceHost, AppWindow, ChannelRegistry, PageAsset, WindowHost } from '../platform.ts';
import { type WindowNeeds, WorkbenchWindow } from './window.ts';

type Handler = (sender: AppWindow, ...args: unknown[]) => unknown;

export type WindowHostNeeds = Pick<
  WindowNeeds,
  | 'browser'
  | 'headless'
  | 'screen'
  | 'surroundings'
  | 'onScreen'
  | 'onPageGone'
  | 'onBroughtBack'
  | 'onChanged'
> & {
  /** The list that the windows are kept in, for whoever looks at them. */
  windows: WorkbenchWindow[];
  onAllClosed(): void;
};

/** The program's windows, and what their pages ask of it. */
export function createWindowHost({ windows, onAllClosed, ...shared }: WindowHostNeeds) {
  const handlers = new Map<string, Handler>();
  const listeners = new Map<string, Handler>();
  const pageSchemes = new Map<string, (url: string) => Promise<PageAsset | null>>();
  const events = new Emitter<{ prefersDark: boolean }>();
  let prefersDark = true;
  let lastId = 0;

  const needs: WindowNeeds = {
    ...shared,
    pageSchemes,
    nextId: () => ++lastId,
    async answer(sender, channel, args) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      return handler(sender, ...args);
    },
    hear: (sender, channel, args) => void listeners.get(channel)?.(sender, ...args),
    onPrefersDark(found) {
      if (prefersDark === found) return;
      prefersDark = found;
      events.emit('prefersDark', found);
    },
    onFocus(focused) {
      for (const window of windows) window.loseFocusTo(focused);
    },
    onDestroyed(window) {
      windows.splice(windows.indexOf(window as WorkbenchWindow), 1);
      shared.onChanged();
      if (windows.length === 0) onAllClosed();
    },
  };

  const host: WindowHost = {
    create(options) {
      const window = new WorkbenchWindow(options, needs);
      windows.push(window);
      return window;
    },
    all: () => [...windows],
  };
  const channels: ChannelRegistry = {
    handle: (channel, handler) => void handlers.set(channel, handler),
    listen: (channel, listener) => void listeners.set(channel, listener),
  };
  const appearance: AppearanceHost = {
    prefersDark: () => prefersDark,
    onChange: (listener) => events.on('prefersDark', listener),
  };
  return { host, channels, appearance, pageSchemes };
}

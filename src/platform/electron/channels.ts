import { ipcMain, type WebContents } from 'electron';
import type { AppWindow, ChannelRegistry } from '../platform.ts';

/** A refusal crosses as a value, because the shell puts words of its own before a thrown error's message. */
export type Answer = { value: unknown } | { refusal: string };

export function createChannels(windowOf: (page: WebContents) => AppWindow): ChannelRegistry {
  return {
    handle(channel, handler) {
      ipcMain.handle(channel, async ({ sender }, ...args): Promise<Answer> => {
        try {
          return { value: await handler(windowOf(sender), ...args) };
        } catch (error) {
          return { refusal: error instanceof Error ? error.message : String(error) };
        }
      });
    },
    listen: (channel, listener) =>
      void ipcMain.on(channel, ({ sender }, ...args) => listener(windowOf(sender), ...args)),
  };
}

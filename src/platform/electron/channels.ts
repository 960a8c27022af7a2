import { messageOf } from '@workmosaic/shared';
import { ipcMain, type WebContents } from 'electron';
import type { AppWindow, ChannelRegistry } from '../platform.ts';

/** A refusal crosses as a value, because the shell puts words of its own before a thrown error's message. */
export type Answer = { value: unknown } | { refusal: string };

/** Only pages in the windows of this program are heard. */
export function createChannels(findWindow: (page: WebContents) => AppWindow | null): ChannelRegistry {
  return {
    handle(channel, handler) {
      ipcMain.handle(channel, async ({ sender }, ...args): Promise<Answer> => {
        const window = findWindow(sender);
        if (!window) return { refusal: 'This page is in no window of the program' };
        try {
          return { value: await handler(window, ...args) };
        } catch (error) {
          return { refusal: messageOf(error) };
        }
      });
    },
    listen: (channel, listener) =>
      void ipcMain.on(channel, ({ sender }, ...args) => {
        const window = findWindow(sender);
        if (window) listener(window, ...args);
      }),
  };
}

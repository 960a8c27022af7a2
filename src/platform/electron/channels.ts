import { messageOf } from '@workmosaic/shared';
import { ipcMain, type WebContents, type WebFrameMain } from 'electron';
import { isSamePage } from '../isSamePage.ts';
import type { AppWindow, ChannelRegistry } from '../platform.ts';

/** A refusal crosses as a value, because the shell puts words of its own before a thrown error's message. */
export type Answer = { value: unknown } | { refusal: string };

/** Only the program's own document is heard, and only as the whole page of one of its windows. */
export function createChannels(
  findWindow: (page: WebContents) => AppWindow | null,
  ownPage: string,
): ChannelRegistry {
  const windowOf = ({ sender, senderFrame }: { sender: WebContents; senderFrame: WebFrameMain | null }) =>
    senderFrame?.parent === null && isSamePage(senderFrame.url, ownPage) ? findWindow(sender) : null;
  return {
    handle(channel, handler) {
      ipcMain.handle(channel, async (event, ...args): Promise<Answer> => {
        const window = windowOf(event);
        if (!window) return { refusal: 'This is no page of the program' };
        try {
          return { value: await handler(window, ...args) };
        } catch (error) {
          return { refusal: messageOf(error) };
        }
      });
    },
    listen: (channel, listener) =>
      void ipcMain.on(channel, (event, ...args) => {
        const window = windowOf(event);
        if (window) listener(window, ...args);
      }),
  };
}

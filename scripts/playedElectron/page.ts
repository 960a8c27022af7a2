import { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';

type Handler = (event: object, ...args: unknown[]) => unknown;
type Sender = EventEmitter & { getURL(): string };

/** The background's end of the pages' messages. */
class IpcMain extends EventEmitter {
  readonly handlers = new Map<string, Handler>();

  handle(channel: string, handler: Handler): void {
    if (this.handlers.has(channel))
      throw new Error(`Attempted to register a second handler for '${channel}'`);
    this.handlers.set(channel, handler);
  }
}
export const ipcMain = new IpcMain();

/**
 * A page without a document: it has what the program's script gives it before its own scripts run. Whatever crosses to
 * the background or back is cloned, and fails where it can't be.
 */
export class Page {
  readonly world: Record<string, unknown> = {};
  readonly #heard = new EventEmitter();

  constructor(preload: string, args: readonly string[], sender: Sender) {
    const event = () => ({ sender, senderFrame: { url: sender.getURL(), parent: null } });
    const ipcRenderer = {
      async invoke(channel: string, ...args: unknown[]) {
        const handler = ipcMain.handlers.get(channel);
        if (!handler) throw new Error(`No handler registered for '${channel}'`);
        return structuredClone(await handler(event(), ...structuredClone(args)));
      },
      send: (channel: string, ...args: unknown[]) =>
        void ipcMain.emit(channel, event(), ...structuredClone(args)),
      on: (channel: string, listener: (...args: unknown[]) => void) => this.#heard.on(channel, listener),
      off: (channel: string, listener: (...args: unknown[]) => void) => this.#heard.off(channel, listener),
    };
    const contextBridge = {
      exposeInMainWorld: (name: string, value: unknown) => void Object.assign(this.world, { [name]: value }),
    };
    const require = (name: string) => {
      if (name !== 'electron') throw new Error(`module not found: ${name}`);
      return { ipcRenderer, contextBridge };
    };
    const run = new Function('require', 'module', 'exports', 'process', readFileSync(preload, 'utf8'));
    run(require, { exports: {} }, {}, { platform: process.platform, argv: [process.execPath, ...args] });
  }

  receive(channel: string, ...args: unknown[]): void {
    this.#heard.emit(channel, {}, ...structuredClone(args));
  }
}

import type { Stop } from '../platform.ts';
import type { BrowserPage } from './browser.ts';

type Watcher = (frame: Uint8Array) => void;

/** The pictures of one window's page, as JPEG, while somebody without a display watches it. */
export class Screencast {
  readonly #watchers = new Set<Watcher>();
  #page: BrowserPage | null = null;
  #lastFrame: Uint8Array | null = null;

  /** Goes on with another page of the window. */
  follow(page: BrowserPage): void {
    this.#page = page;
    this.#lastFrame = null;
    page.on<{ data: string; sessionId: number }>('Page.screencastFrame', ({ data, sessionId }) => {
      this.#lastFrame = Buffer.from(data, 'base64');
      for (const watcher of this.#watchers) watcher(this.#lastFrame);
      this.#send('Page.screencastFrameAck', { sessionId });
    });
    if (this.#watchers.size > 0) this.#start();
  }

  watch(watcher: Watcher): Stop {
    // A page that rests gives no new picture to somebody who comes later.
    if (this.#watchers.size > 0 && this.#lastFrame) watcher(this.#lastFrame);
    this.#watchers.add(watcher);
    if (this.#watchers.size === 1) this.#start();
    return () => {
      this.#watchers.delete(watcher);
      if (this.#watchers.size === 0) this.#send('Page.stopScreencast');
    };
  }

  #start(): void {
    this.#send('Page.startScreencast', { format: 'jpeg', quality: 85 });
  }

  #send(method: string, params?: Record<string, unknown>): void {
    this.#page?.send(method, params).catch(() => undefined);
  }
}

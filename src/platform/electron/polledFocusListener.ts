import { messageOf } from '@workmosaic/shared';
import { systemTimers, type Timers } from '../../utils/timers.ts';
import type { ActiveWindow, Stop } from '../platform.ts';

/** Each look starts a small program, so it is rarer than where the window in front is read in the process. */
const LOOK_EVERY_MS = 1000;

interface FrontmostApp {
  appName: string;
  pid: number;
  path: string;
}

/** What the native focus listener of macOS does, for a build without it: by looking again and again. */
export class PolledFocusListener {
  readonly #readWindow: () => Promise<Pick<ActiveWindow, 'owner'> | undefined>;
  readonly #timers: Timers;
  #front: FrontmostApp | null = null;
  #listener: ((activated: FrontmostApp) => void) | null = null;
  #stopLooking: Stop | null = null;
  #isLooking = false;
  #isFailureLogged = false;

  constructor(
    readWindow: () => Promise<Pick<ActiveWindow, 'owner'> | undefined>,
    timers: Timers = systemTimers,
  ) {
    this.#readWindow = readWindow;
    this.#timers = timers;
  }

  getFrontmostApp(): FrontmostApp | null {
    return this.#front;
  }

  start(onActivated: (activated: FrontmostApp) => void): void {
    this.#listener = onActivated;
    this.#stopLooking ??= this.#timers.every(LOOK_EVERY_MS, () => this.#look());
    void this.#look();
  }

  stop(): void {
    this.#stopLooking?.();
    this.#stopLooking = this.#listener = this.#front = null;
  }

  async #look(): Promise<void> {
    if (this.#isLooking) return;
    this.#isLooking = true;
    try {
      const owner = (await this.#readWindow())?.owner;
      if (!owner || owner.processId === this.#front?.pid || !this.#listener) return;
      this.#front = { appName: owner.name, pid: owner.processId, path: owner.path };
      this.#listener(this.#front);
    } catch (error) {
      if (!this.#isFailureLogged)
        console.error('[FOCUS] The application in front cannot be read:', messageOf(error));
      this.#isFailureLogged = true;
    } finally {
      this.#isLooking = false;
    }
  }
}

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
export function createPolledFocusListener(
  readWindow: () => Promise<Pick<ActiveWindow, 'owner'> | undefined>,
  timers: Timers = systemTimers,
) {
  let front: FrontmostApp | null = null;
  let listener: ((activated: FrontmostApp) => void) | null = null;
  let stopLooking: Stop | null = null;
  let isLooking = false;
  let isFailureLogged = false;

  const look = async () => {
    if (isLooking) return;
    isLooking = true;
    try {
      const owner = (await readWindow())?.owner;
      if (!owner || owner.processId === front?.pid || !listener) return;
      front = { appName: owner.name, pid: owner.processId, path: owner.path };
      listener(front);
    } catch (error) {
      if (!isFailureLogged)
        console.error('[FOCUS] The application in front cannot be read:', messageOf(error));
      isFailureLogged = true;
    } finally {
      isLooking = false;
    }
  };

  return {
    getFrontmostApp: () => front,
    start(onActivated: (activated: FrontmostApp) => void): void {
      listener = onActivated;
      stopLooking ??= timers.every(LOOK_EVERY_MS, look);
      void look();
    },
    stop(): void {
      stopLooking?.();
      stopLooking = listener = front = null;
    },
  };
}

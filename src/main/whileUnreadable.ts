import { basename } from 'node:path';
import { isReadableNow, UnreadableFile } from '../utils/storedFile.ts';
import type { StartupContext } from './feature.ts';
import { liveMainWindow, type MainState } from './mainState.ts';

const RETRY_MS = 2000;
/** A program in the background speaks up only when this doesn't pass by itself. */
const TRIES_BEFORE_NOTICE = 15;

/**
 * Runs a step of the start, and again if it meets a file that is there but can't be read. What the person has allowed,
 * paused or excluded isn't known then, so nothing that comes later may run yet. `onWait` hears of the wait.
 */
export async function whileUnreadable(
  context: StartupContext,
  step: () => unknown,
  onWait: () => void,
): Promise<void> {
  try {
    await step();
  } catch (error) {
    if (!(error instanceof UnreadableFile)) throw error;
    console.error('[DESKTOP] The start waits:', error.message);
    const readable = waitUntilReadable(error.path, context);
    onWait();
    await readable;
    await whileUnreadable(context, step, onWait);
  }
}

async function waitUntilReadable(file: string, context: StartupContext): Promise<void> {
  for (let tries = 1; ; tries++) {
    const waited = pause(file, context.state);
    tellOf(file, tries, context);
    await waited;
    if (await isReadableNow(file)) return;
  }
}

function pause(path: string, state: MainState): Promise<void> {
  return new Promise((resolve) => {
    state.unreadableFile = { path, stopWaiting: state.clock.after(RETRY_MS, resolve) };
  });
}

function tellOf(file: string, tries: number, { state, windows, notifications }: StartupContext): void {
  if (!state.isBackgroundMode) {
    if (tries === 1 && liveMainWindow(state) === null) windows.createWindow();
  } else if (tries === TRIES_BEFORE_NOTICE) {
    notifications.showCriticalOSNotification({
      title: "Workmosaic isn't recording yet",
      body: `Its file ${basename(file)} can't be read. Recording starts as soon as it can.`,
      onClick: () => void windows.ensureWindow('unreadable_file'),
    });
  }
}

/** The services are there now: a page that told of the file begins anew with them. */
export function endWait(state: MainState): void {
  if (state.unreadableFile === null) return;
  state.unreadableFile = null;
  liveMainWindow(state)?.reload();
}

import type { FocusChange } from '../../sensing/index.ts';
import { type MainState, pushToMainWindow } from '../mainState.ts';

/** The usage statistics count only longer stays in an application as focus sessions. */
const FOCUS_SESSION_MIN_MS = 30_000;

/** Nothing while it runs already, or before start-up has brought it. */
export function startFocusSensorIfNeeded(state: MainState): void {
  if (state.focusChangeCleanup === null) state.focusChangeCleanup = state.startFocusSensor?.() ?? null;
}

/** Hands every change of the application in front to whoever lives on it, waiting for none of them. */
export function createFocusFanOut(state: MainState): (change: FocusChange) => void {
  const { services, clock } = state;
  let previousApp: string | null = null;
  let previousFocusTime = clock.now();

  return function focusChangeCallback({ appName, title, processId }) {
    const now = clock.now();
    const [leftApp, leftSince] = [previousApp, previousFocusTime];
    previousApp = appName;
    previousFocusTime = now;
    const isInNoScanList = services.settingsManager?.isAppInNoScanList(appName) ?? false;

    if (leftApp !== null && now - leftSince > FOCUS_SESSION_MIN_MS) {
      services.analyticsManager?.recordFocusSession(leftApp, leftSince, now, now - leftSince);
    }
    const focusTime = services.sessionManager?.handleFocusChange(appName, now);
    services.classifier?.handleFocusChange(appName, now, processId).catch((error: unknown) => {
      console.error('[DESKTOP] Classification failed:', error);
    });
    guard('task inference', () => services.taskInference?.onNativeFocusChange({ appName, title, processId }));
    // After the engine's last look at the application that was left.
    state.frontApp = appName;
    guard('turns of the accounts', () => services.accountTurns?.follow());
    guard('setup nudges', () => services.setupNudges?.onFocusChange(appName));
    guard('browser check', () => services.extensionManager?.checkAppForBrowser(appName, title));
    pushToMainWindow(state, 'focus-change', { appName, title, processId, timestamp: now, isInNoScanList });
    if (focusTime) pushToMainWindow(state, 'session-update', focusTime.sessionData);
  };
}

function guard(consumer: string, step: () => unknown): void {
  try {
    step();
  } catch (error) {
    console.warn(`[DESKTOP] ${consumer} failed on a focus change:`, error);
  }
}

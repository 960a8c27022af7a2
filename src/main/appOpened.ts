import type { MainState } from './mainState.ts';

/** One action of the person can take two paths, such as an activation and a second launch. */
const SAME_ACTION_MS = 1500;

/** Tells analytics that a person brought the program to the foreground, which a background process never does. */
export function createAppOpenedBeacon({ services, clock }: MainState) {
  let lastSentMs = 0;
  return function notifyAppOpened(source: string): void {
    const nowMs = clock.now();
    if (nowMs - lastSentMs < SAME_ACTION_MS) return;
    lastSentMs = nowMs;
    void services.telemetry?.captureFromMain('app_opened', { source });
  };
}

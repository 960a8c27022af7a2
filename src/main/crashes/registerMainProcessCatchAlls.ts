import type { PageProcessDeath } from '../../platform/platform.ts';
import { logAppError, logAppErrorSync } from '../../utils/appErrorsLogger.ts';
import { liveMainWindow, type MainState, removeBlockerWindow } from '../mainState.ts';
import { decideRendererRecovery, type PageRole, type RecoveryAction } from './decideRendererRecovery.ts';

const CRASH_BEACON_CAP = 5;
const RELOAD_DELAY_MS = 300;
const STACK_HEAD_CHARS = 300;

/** Records every uncaught failure and process death, and brings back, or takes away, a window whose page died. */
export function registerMainProcessCatchAlls(state: MainState): void {
  const { app } = state.platform;
  const recover = createPageRecovery(state);
  let crashBeacons = 0;

  const report = (evt: string, props: Record<string, unknown>) => {
    logAppError(evt, props);
    // A crash loop must not flood the analytics endpoint.
    if (crashBeacons >= CRASH_BEACON_CAP) return;
    crashBeacons += 1;
    state.services.telemetry?.captureFromMain(evt, props).catch(() => undefined);
  };

  app.onUncaughtException((error) => logAppErrorSync('main_uncaught', uncaughtProps('exception', error)));
  app.onUnhandledRejection((reason) => {
    console.error('[DESKTOP] Unhandled rejection:', reason);
    logAppErrorSync('main_uncaught', uncaughtProps('rejection', reason));
  });
  app.onPageProcessGone((death) => {
    let recovery: RecoveryAction = 'none';
    try {
      recovery = recover(death);
    } catch (error) {
      console.error('[DESKTOP] Renderer recovery failed:', error);
    }
    const { reason, exitCode, url } = death;
    report('renderer_process_gone', { reason, exit_code: exitCode, role: roleOfAddress(url), recovery });
  });
  app.onChildProcessGone(({ type, reason, exitCode }) =>
    report('child_process_gone', { reason, exit_code: exitCode, process_type: type }),
  );
}

function createPageRecovery(state: MainState): (death: PageProcessDeath) => RecoveryAction {
  const mainCrashTimes: number[] = [];
  let mainCrashDialogShown = false;

  const roleOfWindow = ({ window }: PageProcessDeath): PageRole => {
    if (window === null || window.isDestroyed()) return 'other';
    if (window === state.blockerWindow) return 'blocker';
    return window === state.mainWindow ? 'main' : 'other';
  };

  return (death) => {
    const role = roleOfWindow(death);
    const action = decideRendererRecovery({
      role,
      reason: death.reason,
      isQuitting: state.isQuitting,
      crashTimes: mainCrashTimes,
      now: state.clock.now(),
    });
    if (action === 'close_blocker') {
      // A dead full-screen window would lock the person out; the next block opens a new one.
      removeBlockerWindow(state);
    } else if (action === 'reload') {
      setTimeout(() => liveMainWindow(state)?.reload(), RELOAD_DELAY_MS);
    } else if (action === 'none' && role === 'main' && !state.isQuitting) {
      // Ended from outside, as when memory runs short. The page can wait until somebody looks at it again.
      death.window?.once('focus', () => death.window?.reload());
    } else if (action === 'give_up' && !mainCrashDialogShown) {
      mainCrashDialogShown = true;
      state.platform.dialogs.showError(
        'Workmosaic window crashed',
        'The window crashed repeatedly and could not be restored automatically. ' +
          'Quit Workmosaic from the tray icon and open it again.',
      );
    }
    return action;
  };
}

function uncaughtProps(kind: 'exception' | 'rejection', cause: unknown): Record<string, unknown> {
  const error = cause instanceof Error ? cause : null;
  return {
    kind,
    message: error?.message ?? causeText(cause),
    stack_head: error?.stack?.slice(0, STACK_HEAD_CHARS) ?? '',
  };
}

function causeText(cause: unknown): string {
  try {
    return String(cause);
  } catch {
    return 'unprintable';
  }
}

function roleOfAddress(url: string): string {
  if (url.includes('blocker=true')) return 'blocker';
  return url.includes('#/updater') ? 'updater' : 'main';
}

import { randomUUID } from 'node:crypto';
import type { Verdict } from '../bridge/channels/blocking.ts';
import type { NoticeOptions } from '../platform/platform.ts';
import type { DesktopSettingsManager } from '../settings/index.ts';
import { logToFile } from '../utils/logToFile.ts';
import type { AnalyticsManager } from './analyticsManager.ts';
import type { AppKiller } from './appKiller.ts';

/** What the person is told of an application that the system doesn't let anybody close but them. */
export const stillOpenNotice = (appName: string) => ({
  title: `${appName} is still open`,
  body: "The system didn't let Workmosaic close it. Please close it yourself.",
});

const NO_REASON = 'This app was flagged as distracting. Consider closing it to stay focused.';

interface EnforcementNeeds {
  settingsManager: Pick<DesktopSettingsManager, 'getSettings' | 'getCommandRouter'>;
  analyticsManager: Pick<AnalyticsManager, 'recordDistraction'>;
  appKiller: Pick<AppKiller, 'quitOrKillApp'>;
  now(): number;
  /** Whether the computer's login started the program, and the person hasn't opened it since. */
  awaitsOpening(): boolean;
  /** Whose rules an application is judged by. */
  userId(): string | null;
  /** Whether the person's rules still hold for an application that was judged a while ago. */
  mayBlock(appName: string): boolean;
  /** What people call it. */
  commonNameOf(appName: string): Promise<string>;
  /** Null when none was shown. */
  showNotice(notice: NoticeOptions): object | null;
  createBlockerWindow(verdict: Verdict): unknown;
}

/** The classifier's result handler. It waits for none of its effects. */
export function createEnforcement(needs: EnforcementNeeds): (verdict: Verdict) => void {
  const { settingsManager, analyticsManager, appKiller, showNotice } = needs;
  function recordDistraction({ appName, reason }: Verdict, blockerMode: string): void {
    try {
      analyticsManager.recordDistraction({ appName, reason, timestamp: needs.now(), blockerMode });
    } catch (error) {
      console.error('[BLOCKER] Could not record the distraction:', error);
    }
  }

  function countBlock({ appName, reason, confidence }: Verdict, source: string): void {
    settingsManager
      .getCommandRouter()
      .dispatch(
        {
          type: 'BLOCK_FIRED',
          id: randomUUID(),
          source,
          app_name: appName,
          reason: reason || null,
          confidence,
        },
        { originIsRenderer: false },
      )
      .catch((error: unknown) => console.error('[BLOCKER] Could not count the block:', error));
  }

  /** Tries it each time that the application comes to the front. It counts and says so once an opening. */
  async function endOnSight(verdict: Verdict, blockerMode: string): Promise<void> {
    const { appName, processId } = verdict;
    logToFile(`[STATIC BLOCK] Immediately quitting ${appName} (pid ${processId})`);
    const { isNewOpening, isRefused } = await appKiller.quitOrKillApp(appName, processId);
    if (!isNewOpening) return;
    recordDistraction(verdict, blockerMode);
    countBlock(verdict, 'static_blocklist');
    const name = await needs.commonNameOf(appName);
    showNotice(
      isRefused ? stillOpenNotice(name) : { title: 'Not opened', body: `${name} is in your blocklist!` },
    );
  }

  async function remind(verdict: Verdict): Promise<void> {
    const userId = needs.userId();
    const isInForce = () => needs.userId() === userId && needs.mayBlock(verdict.appName);
    const cover = () => void (isInForce() && needs.createBlockerWindow(verdict));
    const title = `Distraction Detected: ${await needs.commonNameOf(verdict.appName)}`;
    if (!showNotice({ title, body: verdict.reason || NO_REASON, onClick: cover, onFailed: cover })) cover();
  }

  return (verdict) => {
    logToFile(`Classification: app=${JSON.stringify(verdict.appName)} label="${verdict.label}" error="none"`);
    if (verdict.label !== 'distract') return;
    const { blocker_mode: mode, enforce_blocking_when_closed: enforcesFromStart } =
      settingsManager.getSettings();
    const isEnforced = !needs.awaitsOpening() || enforcesFromStart === true;
    if (isEnforced && verdict.classification_type === 'static_block') return void endOnSight(verdict, mode);
    recordDistraction(verdict, mode);
    if (!isEnforced) return;

    countBlock(verdict, 'text');
    if (mode === 'strict') needs.createBlockerWindow(verdict);
    else void remind(verdict);
  };
}

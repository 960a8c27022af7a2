import {
  BROWSER_GAP_TOAST_MIN_SEC,
  browserNamesMatch,
  isFilledText,
  isRecord,
  listOf,
  ONE_DAY_MS,
  ONE_HOUR_MS,
  ONE_MINUTE_MS,
  textOr,
} from '@workmosaic/shared';
import type { MemberIssue, MemberState, SetupReport } from '../../bridge/channels/teams.ts';

/** A browser without the extension is reported once it was used for so many seconds in a day. */
export const SETUP_GAP_MIN_SEC = BROWSER_GAP_TOAST_MIN_SEC;
/** Four missed reports: a running program sends one every quarter of an hour. */
export const OFFLINE_AFTER_MS = ONE_HOUR_MS;
/** After so long without a report readers are told, for the program may have been removed. */
export const LONG_OFFLINE_MS = 7 * ONE_DAY_MS;
const MAX_BROWSERS = 8;

export interface SetupSignals {
  nowMs: number;
  platform: string;
  version: string;
  accessibility?: boolean;
  appText: boolean;
  paused: boolean;
  /** The time spent in each browser without the extension, largest first. */
  gaps: readonly { browser: string; gapSec: number }[];
  /** Browsers whose extension is connected now. */
  connected: readonly string[];
}

export function buildSetupReport(signals: SetupSignals): SetupReport {
  const { platform, gaps, connected } = signals;
  return {
    at: new Date(signals.nowMs).toISOString(),
    version: signals.version,
    platform,
    accessibility: platform === 'darwin' ? signals.accessibility === true : null,
    app_text: platform === 'darwin' || platform === 'win32' ? signals.appText : null,
    paused: signals.paused,
    browsers: gaps
      .filter(({ browser, gapSec }) => browser && gapSec >= SETUP_GAP_MIN_SEC)
      .map(({ browser }) => browser)
      .filter((browser) => !connected.some((name) => browserNamesMatch(name, browser)))
      .slice(0, MAX_BROWSERS),
  };
}

function fmtAgo(thenMs: number, nowMs: number): string {
  const ageMs = nowMs - thenMs;
  if (ageMs < ONE_HOUR_MS) return `${Math.max(1, Math.floor(ageMs / ONE_MINUTE_MS))}m ago`;
  return ageMs < ONE_DAY_MS
    ? `${Math.floor(ageMs / ONE_HOUR_MS)}h ago`
    : `${Math.floor(ageMs / ONE_DAY_MS)}d ago`;
}

/** What readers show of a member's computer. `setup` comes from that computer and may be anything. */
export function memberState(setup: unknown, lastStagedAt: unknown, nowMs: number): MemberState {
  const report = isRecord(setup) ? setup : {};
  const [reportedMs, stagedMs] = [report.at, lastStagedAt].map((stamp) => Date.parse(textOr(stamp, '')));
  const signsOfLife = [reportedMs, stagedMs].filter(Number.isFinite);
  const aliveMs = signsOfLife.length > 0 ? Math.max(...signsOfLife) : null;
  const hasQuit = report.quit === true;
  const browsers = listOf(report.browsers).filter(isFilledText);

  const issues: MemberIssue[] = [];
  if (hasQuit) {
    const since = Number.isNaN(reportedMs) ? '' : ` ${fmtAgo(reportedMs, nowMs)}`;
    issues.push({ kind: 'quit', label: `quit Workmosaic${since}` });
  } else if (aliveMs !== null && nowMs - aliveMs > LONG_OFFLINE_MS) {
    issues.push({ kind: 'stale', label: `app last seen ${fmtAgo(aliveMs, nowMs)}` });
  }
  if (report.accessibility === false) {
    issues.push({ kind: 'accessibility', label: 'needs Accessibility permission' });
  }
  if (report.app_text === false) issues.push({ kind: 'app_text', label: 'app content turned off' });
  if (browsers.length > 0) {
    issues.push({ kind: 'browser', label: `${browsers.join(' and ')} without the extension` });
  }
  if (report.paused === true) issues.push({ kind: 'paused', label: 'tracking paused' });

  return {
    online: aliveMs !== null && !hasQuit && nowMs - aliveMs <= OFFLINE_AFTER_MS,
    last_alive_at: aliveMs === null ? null : new Date(aliveMs).toISOString(),
    issues,
  };
}

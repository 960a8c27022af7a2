import { join } from 'node:path';
import { messageOf, ONE_HOUR_MS, orElse } from '@workmosaic/shared';
import type { Stop } from '../platform/platform.ts';
import { isAppListed } from '../sensing/index.ts';
import { KeptFile } from '../utils/storedFile.ts';
import type { Clock } from '../utils/timers.ts';
import {
  addToCounters,
  capped,
  dayKeyOf,
  type History,
  historyFrom,
  joinHistories,
  lastThirtyDays,
} from './analyticsHistory.ts';
import { type SyncedCounters, summarize, topDistractionApps } from './analyticsSummary.ts';

const PRUNE_EVERY_MS = 6 * ONE_HOUR_MS;

interface AnalyticsNeeds {
  settingsManager: { getSettings(): { today_blocked_count?: number; focus_score?: unknown } };
  userDataDir: string;
  clock: Clock;
}

/** This device's small history of distractions and focus sessions. The blocks that pages list are the block store's. */
export class AnalyticsManager {
  readonly #needs: AnalyticsNeeds;
  readonly #file: KeptFile;
  readonly #stopPruning: Stop;
  #history: History = historyFrom({});
  #cancelSave: Stop | null = null;

  constructor(needs: AnalyticsNeeds) {
    this.#needs = needs;
    this.#file = new KeptFile(join(needs.userDataDir, 'analytics.json'), (text) => {
      this.#history = joinHistories(historyFrom(orElse(() => JSON.parse(text), {})), this.#history);
    });
    this.#file.tryToRead();
    this.#stopPruning = needs.clock.every(PRUNE_EVERY_MS, () => {
      this.#history = capped(this.#history, needs.clock.now());
      this.#save();
    });
  }

  recordDistraction(seen: { appName: string; reason: string; timestamp: number; blockerMode: string }): void {
    const { timestamp } = seen;
    const date = dayKeyOf(timestamp);
    this.#history.distractions.push({
      id: this.#newId(),
      ...seen,
      dismissed: false,
      dismissedAt: null,
      date,
    });
    this.#history.classifications.push({ id: this.#newId(), timestamp, type: 'distraction', date });
    addToCounters(this.#history, timestamp, { distractions: 1, classifications: 1 });
    this.#save();
  }

  /** Counts wholly for the day and the hour in which it began. */
  recordFocusSession(appName: string, startTime: number, endTime: number, duration: number): void {
    const date = dayKeyOf(startTime);
    this.#history.focusSessions.push({ id: this.#newId(), appName, startTime, endTime, duration, date });
    addToCounters(this.#history, startTime, { focusTime: duration });
    this.#save();
  }

  getAnalytics(period = 'week') {
    return summarize(this.#history, this.#synced(), period, this.#needs.clock.now());
  }

  getTodayFocusScoreDetails() {
    const { blockedToday: count, focusScore } = this.#synced();
    const formula = `1 - (${count} distractions / ${count} total classifications) = ${focusScore}% focus score`;
    return { distractions: count, totalClassifications: count, focusScore, formula };
  }

  /** 0 for an application that isn't among the week's worst five. */
  getAppDistractionCount(appName: string): number {
    const top = topDistractionApps(this.#history, this.#needs.clock.now());
    return top.find(({ app }) => isAppListed([app], appName) || isAppListed([appName], app))?.count ?? 0;
  }

  cleanup(): void {
    this.#stopPruning();
    this.#history = lastThirtyDays(this.#history, this.#needs.clock.now());
    this.#write();
  }

  #synced(): SyncedCounters {
    const { today_blocked_count, focus_score } = this.#needs.settingsManager.getSettings();
    return { blockedToday: today_blocked_count ?? 0, focusScore: Number(focus_score) || 100 };
  }

  #newId(): number {
    return this.#needs.clock.now() + Math.random();
  }

  /** Writes once the current focus change has been handled; records made until then go into the same write. */
  #save(): void {
    this.#cancelSave ??= this.#needs.clock.after(0, () => this.#write());
  }

  #write(): void {
    this.#cancelSave?.();
    this.#cancelSave = null;
    try {
      this.#file.write(() => JSON.stringify(this.#history, null, 2), { flush: false });
    } catch (error) {
      console.error('[ANALYTICS] Could not save:', messageOf(error));
    }
  }
}

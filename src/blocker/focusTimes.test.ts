import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { ONE_DAY_MS, ONE_HOUR_MS, ONE_MINUTE_MS } from '@workmosaic/shared';
import { expect, it, vi } from 'vitest';
import { testFolder } from '../settings/testing/testManager.ts';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import { AnalyticsManager } from './analyticsManager.ts';
import { SessionManager } from './sessionManager.ts';

/** A Wednesday noon, wherever the test runs. */
const NOON = new Date(2026, 5, 17, 12).getTime();

function someAnalytics(file?: string) {
  const [userDataDir, clock] = [testFolder(), new JumpingClock(NOON)];
  const path = join(userDataDir, 'analytics.json');
  if (file !== undefined) writeFileSync(path, file);
  const settings = { today_blocked_count: 0 };
  const analytics = new AnalyticsManager({
    settingsManager: { getSettings: () => settings },
    userDataDir,
    clock,
  });
  const distract = (appName: string, daysAgo = 0) =>
    analytics.recordDistraction({
      appName,
      reason: '',
      timestamp: NOON - daysAgo * ONE_DAY_MS,
      blockerMode: 'strict',
    });
  return { analytics, settings, clock, distract, stored: () => JSON.parse(readFileSync(path, 'utf8')) };
}

it.each([
  '{"distr',
  'null',
  '[]',
  '{"distractions":{},"dailyStats":[]}',
  '{"distractions":[null],"hourlyStats":{"a":1}}',
])('goes on recording over a file that holds %s', async (file) => {
  const { distract, clock, stored } = someAnalytics(file);
  distract('Chess');
  await clock.advanceTo(NOON);
  expect(stored()).toMatchObject({
    distractions: [{ appName: 'Chess', date: 'Wed Jun 17 2026', dismissed: false }],
    hourlyStats: { 'Wed Jun 17 2026_12': { distractions: 1, classifications: 1, focusScore: 0, hour: 12 } },
  });
});

it("sums up the week, with the account's count of today before its own", () => {
  const { analytics, settings, distract } = someAnalytics();
  for (const daysAgo of [8, 2, 2]) distract('Battle Chess', daysAgo);
  distract('Go');
  const lateLastNight = new Date(2026, 5, 16, 23, 50).getTime();
  const focusTime = 30 * ONE_MINUTE_MS;
  analytics.recordFocusSession('Code', lateLastNight, lateLastNight + focusTime, focusTime);

  expect(analytics.getAnalytics('3days')).toMatchObject({
    thisWeek: { distractions: 3, focusTime, averageFocusScore: 33, daysTracked: 3 },
    lastWeek: { distractions: 1, daysTracked: 1 },
    topDistractionApps: [
      { app: 'Battle Chess', count: 2 },
      { app: 'Go', count: 1 },
    ],
    focusTrends: [
      { distractions: 2 },
      { date: 'Tue Jun 16 2026', focusTime, focusScore: 100 },
      { distractions: 1 },
    ],
    totalDistractions: 1,
  });
  expect(['chess', 'Code'].map((name) => analytics.getAppDistractionCount(name))).toEqual([2, 0]);
  settings.today_blocked_count = 3;
  expect(analytics.getAnalytics('day')).toMatchObject({
    today: { distractions: 3 },
    totalDistractions: 3,
    focusTrends: [{ date: '12:00', period: 'hour' }],
  });
});

it('keeps 500 distractions while it runs and thirty days when it quits, and reads them again', async () => {
  const { analytics, distract, clock, stored } = someAnalytics();
  for (const daysAgo of [40, 31, ...Array(499).fill(5)]) distract('Chess', daysAgo);
  await clock.advanceTo(NOON + 6 * ONE_HOUR_MS);
  expect(stored().distractions).toHaveLength(500);
  analytics.cleanup();
  const { distractions, dailyStats, hourlyStats } = stored();
  expect([distractions.length, Object.keys({ ...dailyStats, ...hourlyStats })]).toEqual([
    499,
    ['Fri Jun 12 2026', 'Fri Jun 12 2026_12'],
  ]);
  const again = someAnalytics(JSON.stringify(stored()));
  again.analytics.cleanup();
  expect(again.stored()).toEqual(stored());
});

it('credits time in its own window to the application before it', async () => {
  const clock = new JumpingClock(NOON);
  const session = new SessionManager(clock);
  const onUpdate = vi.fn();
  session.setUpdateCallback(onUpdate);
  session.readAndFollow();
  await clock.advanceTo(NOON + 1000);
  expect(onUpdate).not.toHaveBeenCalled();
  for (const name of ['Code', 'Workmosaic', 'Mail']) {
    session.handleFocusChange(name);
    await clock.advanceTo(clock.now() + 5000);
  }
  expect(onUpdate.mock.lastCall?.[0]).toMatchObject({
    apps: [
      { name: 'Code', totalTime: 10_000 },
      { name: 'Mail', totalTime: 5000 },
    ],
    totalTime: 15_000,
    currentSessionTime: 5000,
  });
  expect(session.resetSession()).toMatchObject({ apps: [{ name: 'Mail', totalTime: 0 }] });
});

import { join } from 'node:path';
import { ONE_HOUR_MS, ONE_MINUTE_MS } from '@workmosaic/shared';
import type { PowerMonitor, Stop } from '../platform/platform.ts';
import type { Timers } from '../utils/timers.ts';
import type { Capture } from './capture.ts';
import type { Gauges } from './gauges.ts';
import { oneAtATime, readMarker, writeMarker } from './marker.ts';

const STARTUP_DELAY_MS = 2 * ONE_MINUTE_MS;
const CHECK_INTERVAL_MS = 6 * ONE_HOUR_MS;

export interface HeartbeatNeeds {
  captureFromMain: Capture['captureFromMain'];
  today(): string;
  gauges(): Gauges;
  userDataDir: string;
  timers: Timers;
  powerMonitor: Pick<PowerMonitor, 'on' | 'removeListener'>;
}

/** One event a local day, which tells a program that records without a window from one that is dead. */
export function startAnalyticsHeartbeat(needs: HeartbeatNeeds): Stop {
  const { captureFromMain, timers, powerMonitor } = needs;
  const markerPath = join(needs.userDataDir, 'analytics-heartbeat.json');
  const check = oneAtATime('heartbeat', async () => {
    const { last_sent_local_date } = await readMarker(markerPath);
    const today = needs.today();
    if (last_sent_local_date === today) return;
    if (await captureFromMain('background_heartbeat', needs.gauges())) {
      await writeMarker(markerPath, { last_sent_local_date: today });
    }
  });

  let cancelSoon: Stop | undefined;
  const checkSoon = () => {
    cancelSoon?.();
    cancelSoon = timers.after(STARTUP_DELAY_MS, check);
  };
  checkSoon();
  const stopChecking = timers.every(CHECK_INTERVAL_MS, check);
  // Timers stand still in sleep: a short working day can lie between two checks.
  powerMonitor.on('resume', checkSoon);
  return () => {
    cancelSoon?.();
    stopChecking();
    powerMonitor.removeListener('resume', checkSoon);
  };
}

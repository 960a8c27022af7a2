import { join } from 'node:path';
import { ONE_DAY_MS } from '@workmosaic/shared';
import { DayPlayer } from './dayPlayer.ts';
import { momentWriter } from './moment.ts';
import type { BackendAddress } from './network.ts';
import { type RecordedDay, readRecordedDay } from './recordedDay.ts';

export interface MeasuredDay {
  /** The longest time for which the event loop was held. */
  longestHoldMs: number;
  /** Processor time for each second of the day. */
  cpuShare: number;
  /** In use after a garbage collection. */
  heapBytes: number;
}

export interface MeasuredDaysOptions {
  path: string;
  folder: string;
  backend: BackendAddress;
  days: number;
}

/** The program's process while it lives the same day several times in a row, asleep in the nights between. */
const { path, folder, backend, days }: MeasuredDaysOptions = JSON.parse(process.argv[2]);
console.log = console.warn = console.error = () => undefined;
const day = readRecordedDay(path);
const player = new DayPlayer(day, {
  folder: join(folder, 'user'),
  backend,
  onTimePasses: momentWriter(join(folder, 'moment')),
});

await player.begin();
let longestHoldMs = 0;
let lastTurnMs = performance.now();
watchTurns();
for (let index = 0; index < days; index++) process.send!(await measure(eventsOf(day, index)));
process.exit();

function watchTurns(): void {
  const nowMs = performance.now();
  longestHoldMs = Math.max(longestHoldMs, nowMs - lastTurnMs);
  lastTurnMs = nowMs;
  setImmediate(watchTurns);
}

async function measure(events: RecordedDay['events']): Promise<MeasuredDay> {
  const cpuBefore = process.cpuUsage();
  await player.live(events);
  const { user, system } = process.cpuUsage(cpuBefore);
  const measured = { longestHoldMs, cpuShare: (user + system) / 1000 / (events.at(-1)!.at - events[0].at) };
  player.forgetShown();
  gc!();
  const { heapUsed } = process.memoryUsage();
  lastTurnMs = performance.now();
  longestHoldMs = 0;
  return { ...measured, heapBytes: heapUsed };
}

function eventsOf({ events }: RecordedDay, index: number): RecordedDay['events'] {
  const shiftMs = index * ONE_DAY_MS;
  return [
    { at: shiftMs, sleep: false },
    ...events.filter(({ end }) => !end).map((event) => ({ ...event, at: event.at + shiftMs })),
    { at: events.at(-1)!.at + shiftMs, sleep: true },
  ];
}

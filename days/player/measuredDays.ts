import { join } from 'node:path';
import { ONE_DAY_MS } from '@workmosaic/shared';
import { DayPlayer } from './dayPlayer.ts';
import { givenOptions } from './givenOptions.ts';
import { momentWriter } from './moment.ts';
import type { BackendAddress } from './network.ts';
import { fillIn } from './placeholders.ts';
import { type DayEvent, readRecordedDay } from './recordedDay.ts';

export interface MeasuredDay {
  /** The longest time for which the event loop was held. */
  longestHoldMs: number;
  /** Processor time for each second of the day. */
  cpuShare: number;
  /** In use after a garbage collection. */
  heapBytes: number;
}

export interface MeasuredDaysOptions {
  /** A recording of several days that starts at a midnight, and on each of whose days the computer is woken. */
  path: string;
  folder: string;
  backend: BackendAddress;
  /** How often it is lived, one time after the other. */
  rounds: number;
}

/** The program's process while it lives a recording again and again; it tells the figures of each day. */
const { path, folder, backend, rounds } = givenOptions<MeasuredDaysOptions>();
console.log = console.warn = console.error = () => undefined;
const recording = readRecordedDay(path);
const player = new DayPlayer(recording, {
  folder: join(folder, 'user'),
  backend,
  onTimePasses: momentWriter(join(folder, 'moment')),
});
const own = recording.events.filter(({ who }) => !who);
const dayOf = ({ at }: DayEvent) => Math.floor(at / ONE_DAY_MS);
const dayCount = dayOf(own.at(-1)!) + 1;
const answers: Record<string, unknown> = {};

await player.begin();
let longestHoldMs = 0;
let lastTurnMs = performance.now();
watchTurns();
for (let round = 0; round < rounds; round++) {
  for (let day = 0; day < dayCount; day++) process.send!(await measure(eventsOf(round, day)));
}
process.exit();

function watchTurns(): void {
  const nowMs = performance.now();
  longestHoldMs = Math.max(longestHoldMs, nowMs - lastTurnMs);
  lastTurnMs = nowMs;
  // No immediate: the day's clock waits until nobody asks for one more turn.
  setTimeout(watchTurns);
}

async function measure(events: readonly DayEvent[]): Promise<MeasuredDay> {
  const cpuBefore = process.cpuUsage();
  for (const event of events) {
    await player.passUntil(recording.start + event.at);
    const heldBeforeMs = longestHoldMs;
    const answer = await player.happen(fillIn(event, answers));
    if (event.as) answers[event.as] = answer;
    if (!event.push) continue;
    // The person's own git ran in this process.
    longestHoldMs = heldBeforeMs;
    lastTurnMs = performance.now();
  }
  const { user, system } = process.cpuUsage(cpuBefore);
  const awakeMs = events.at(-1)!.at - events.find(({ sleep }) => sleep === false)!.at;
  const measured = { longestHoldMs, cpuShare: (user + system) / 1000 / awakeMs };
  player.forgetShown();
  gc!();
  const { heapUsed } = process.memoryUsage();
  lastTurnMs = performance.now();
  longestHoldMs = 0;
  return { ...measured, heapBytes: heapUsed };
}

/** What the person set up in the first round stays so; a restart would hide what memory grows by. */
function eventsOf(round: number, day: number): DayEvent[] {
  return own
    .filter((event) => dayOf(event) === day && !event.restart)
    .filter(({ request, connect }) => round === 0 || !(request || connect))
    .map((event) => (event.end ? { at: event.at, input: false, sleep: true } : event))
    .map((event) => ({ ...event, at: event.at + round * dayCount * ONE_DAY_MS }));
}

import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { startDayBackend } from '../../days/player/backend.ts';
import type { MeasuredDay, MeasuredDaysOptions } from '../../days/player/measuredDays.ts';
import { beginMoment, readMoment } from '../../days/player/moment.ts';
import { type PlayedProcess, packPlayedProcess } from '../../days/player/playedProcess.ts';
import { readRecordedDay } from '../../days/player/recordedDay.ts';
import { below } from '../tools/benchFigures.ts';

const root = resolve(import.meta.dirname, '../..');
const DAYS_OF_WEEK = 5;
/** Other processes can only add to a measured time, so the least of several is the truest. */
const RUNS = 3;

/** The program's own process over the recorded week, with every service on, and over two such weeks in a row. */
export async function benchWeek() {
  const program = await packPlayedProcess('measuredDays');
  try {
    const runs = [await liveWeeks(program, 2)];
    while (runs.length < RUNS) runs.push(await liveWeeks(program, 1));
    const worstDay = (figure: keyof MeasuredDay) =>
      Math.max(...runs[1].map((_, day) => Math.min(...runs.map((days) => days[day][figure]))));
    // In the first week code is still being compiled, and services are set up.
    const growth = runs[0].at(-1)!.heapBytes / runs[0][DAYS_OF_WEEK - 1].heapBytes;
    return [
      below('longest hold of the event loop in a week', worstDay('longestHoldMs'), 'ms', 50),
      below('processor time of the busiest day', worstDay('cpuShare') * 100, '% of one core', 0.5),
      below('memory after ten days', growth, 'times the fifth day', 1.1),
    ];
  } finally {
    program.remove();
  }
}

async function liveWeeks(program: PlayedProcess, rounds: number): Promise<MeasuredDay[]> {
  const folder = mkdtempSync(join(tmpdir(), 'measured-days-'));
  const path = join(root, 'days/week.json');
  const day = readRecordedDay(path);
  const moment = join(folder, 'moment');
  beginMoment(moment, day.start);
  const backend = await startDayBackend(day, folder, () => readMoment(moment));
  const options: MeasuredDaysOptions = { path, folder, backend, rounds };
  const running = program.start(options, ['--expose-gc']);
  const measured: MeasuredDay[] = [];
  running.on('message', (figures: MeasuredDay) => measured.push(figures));
  await once(running, 'exit');
  await backend.stop();
  rmSync(folder, { recursive: true, force: true });
  if (measured.length < rounds * DAYS_OF_WEEK) throw new Error('The program did not live through its days');
  return measured;
}

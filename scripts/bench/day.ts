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
const DAYS = 10;
/** Other processes can only add to a measured time, so the least of several is the truest. */
const RUNS = 5;

/** The program's own process over the ordinary day, and over ten such days in a row. */
export async function benchDay() {
  const program = await packPlayedProcess('measuredDays');
  try {
    const days = await liveDays(program, DAYS);
    const firstDays = [days[0]];
    while (firstDays.length < RUNS) firstDays.push(...(await liveDays(program, 1)));
    const least = (figure: keyof MeasuredDay) => Math.min(...firstDays.map((day) => day[figure]));
    // On the first day code is still being compiled. What each day leaves behind is its visits, kept in memory.
    const growth = days.at(-1)!.heapBytes / days[1].heapBytes;
    return [
      below('longest hold of the event loop in a day', least('longestHoldMs'), 'ms', 50),
      below('processor time of a day', least('cpuShare') * 100, '% of one core', 1),
      below('memory after ten days', growth, 'times the second day', 1.1),
    ];
  } finally {
    program.remove();
  }
}

async function liveDays(program: PlayedProcess, count: number): Promise<MeasuredDay[]> {
  const folder = mkdtempSync(join(tmpdir(), 'measured-days-'));
  const path = join(root, 'days/ordinary.json');
  const day = readRecordedDay(path);
  const moment = join(folder, 'moment');
  beginMoment(moment, day.start);
  const backend = await startDayBackend(day, folder, () => readMoment(moment));
  const options: MeasuredDaysOptions = { path, folder, backend, days: count };
  const running = program.start(options, ['--expose-gc']);
  const measured: MeasuredDay[] = [];
  running.on('message', (figures: MeasuredDay) => measured.push(figures));
  await once(running, 'exit');
  await backend.stop();
  rmSync(folder, { recursive: true, force: true });
  if (measured.length < count) throw new Error('The program did not live through its days');
  return measured;
}

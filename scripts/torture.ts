import { join, resolve } from 'node:path';
import { compareTimelines } from '../days/player/compareTimelines.ts';
import { packPlayedProcess } from '../days/player/playedProcess.ts';
import { TorturedDay } from '../days/player/torturedDay.ts';

const DEFAULT_SEC = 60;
const KILLS_PER_DAY = 12;
const DAYS_AT_ONCE = 3;

/**
 * Plays the ordinary day for a minute, or for as many seconds as the argument says, and does to the program what
 * computers do to it. Whatever it survives, its timeline has to be that of the undisturbed day.
 */
const limitMs = Number(process.argv[2] ?? DEFAULT_SEC) * 1000;
const path = join(resolve(import.meta.dirname, '..'), 'days/ordinary.json');
const program = await packPlayedProcess('interruptedDay');
// Looking into the stores while the disk is full fails at times, and is done again later.
console.warn = console.error = () => undefined;

async function play(kills: number): Promise<TorturedDay> {
  const day = new TorturedDay({ program, path, kills });
  await day.play();
  return day;
}

const undisturbed = await play(0);
const days: TorturedDay[] = [];
let wrong = 0;
async function torture(): Promise<void> {
  while (performance.now() < limitMs) {
    const day = await play(KILLS_PER_DAY);
    days.push(day);
    const problems = [...day.problems, ...compareTimelines(undisturbed.timeline, day.timeline, day.gaps)];
    if (problems.length === 0) continue;
    wrong++;
    console.log(['', ...problems, ...day.history.map((line) => `  ${line}`)].join('\n'));
  }
}
await Promise.all(Array.from({ length: DAYS_AT_ONCE }, torture));
program.remove();

const kills = days.reduce((sum, day) => sum + day.kills, 0);
console.log(`\nThe program was killed ${kills} times on ${days.length} days.`);
console.log(wrong === 0 ? 'Nothing was lost.' : `${wrong} of them went wrong.`);
process.exit(wrong === 0 ? 0 : 1);

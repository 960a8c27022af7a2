import { join, resolve } from 'node:path';
import { sumOf } from '@workmosaic/shared';
import { compareTimelines } from '../days/player/compareTimelines.ts';
import { compareFacts } from '../days/player/keptFacts.ts';
import { packPlayedProcess } from '../days/player/playedProcess.ts';
import { TorturedDay } from '../days/player/torturedDay.ts';

const DEFAULT_SEC = 120;
const RUNS_AT_ONCE = 3;
const TORTURES = {
  day: { file: 'ordinary.json', kills: 12, switchesAccounts: false },
  week: { file: 'week.json', kills: 24, switchesAccounts: false },
  accounts: { file: 'week.json', kills: 0, switchesAccounts: true },
};
type Name = keyof typeof TORTURES;

/**
 * Plays recordings for two minutes, or for as many seconds as the first argument says, and does to the program what
 * computers and people do to it. Further arguments name the tortures, when not all are wanted.
 */
const [seconds = DEFAULT_SEC, ...wanted] = process.argv.slice(2);
const names = (wanted.length > 0 ? wanted : Object.keys(TORTURES)) as Name[];
if (!(Number(seconds) > 0) || !names.every((name) => name in TORTURES)) {
  console.error(`Usage: npm run torture -- [SECONDS [${Object.keys(TORTURES).join(' ')}]]`);
  process.exit(2);
}
const program = await packPlayedProcess('interruptedDay');
// Looking into the stores while the disk is full fails at times, and is done again later.
console.warn = console.error = () => undefined;

async function play({ file, ...troubles }: (typeof TORTURES)[Name]): Promise<TorturedDay> {
  const day = new TorturedDay({
    program,
    path: join(resolve(import.meta.dirname, '../days'), file),
    ...troubles,
  });
  await day.play();
  return day;
}

const undisturbed = new Map<Name, Promise<TorturedDay>>();
/** After everything that was done to the program, it has to hold the same as after an undisturbed recording. */
async function problemsOf(name: Name, { problems, timeline, facts, gaps }: TorturedDay): Promise<string[]> {
  const calm = await undisturbed.get(name);
  if (!calm) return problems;
  return [
    ...calm.problems,
    ...problems,
    ...compareTimelines(calm.timeline, timeline, gaps),
    ...compareFacts(calm.facts, facts, gaps),
  ];
}

const runs: { name: Name; day: TorturedDay; isWrong: boolean }[] = [];
let begun = 0;
async function torture(): Promise<void> {
  while (performance.now() < Number(seconds) * 1000) {
    const name = names[begun++ % names.length];
    if (TORTURES[name].kills > 0 && !undisturbed.has(name))
      undisturbed.set(name, play({ ...TORTURES[name], kills: 0 }));
    const day = await play(TORTURES[name]);
    const problems = await problemsOf(name, day);
    runs.push({ name, day, isWrong: problems.length > 0 });
    if (problems.length > 0)
      console.log([`\n${name}:`, ...problems, ...day.history.map((line) => `  ${line}`)].join('\n'));
  }
}
await Promise.all(Array.from({ length: RUNS_AT_ONCE }, torture));
program.remove();

console.log();
for (const name of new Set(names)) {
  const own = runs.filter((run) => run.name === name);
  const [kills, switches] = [sumOf(own, ({ day }) => day.kills), sumOf(own, ({ day }) => day.switches)];
  const wrong = own.filter(({ isWrong }) => isWrong).length;
  console.log(
    `${name}: ${own.length} runs, ${kills} kills, ${switches} switches of account, ${wrong} went wrong`,
  );
}
process.exit(runs.some(({ isWrong }) => isWrong) ? 1 : 0);

import { fork } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { parseArgs } from 'node:util';
import { messageOf } from '@workmosaic/shared';
import type { BenchRow } from './tools/benchFigures.ts';
import { chosenNames } from './tools/chosenNames.ts';

/**
 * Runs the measurements of `scripts/bench`, each file in a process of its own, and prints one table with the goal
 * beside each figure. Names of files run only those; `--json` prints the rows for a machine.
 */
const folder = join(import.meta.dirname, 'bench');
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { json: { type: 'boolean', default: false }, file: { type: 'string' } },
});

interface Measured {
  rows: BenchRow[];
  /** Why figures are missing. */
  failures: string[];
}

/** In the process of one file: its exported functions are its measurements. */
async function measure(file: string): Promise<void> {
  const measured: Measured = { rows: [], failures: [] };
  const end = () => process.send!(measured, () => process.exit());
  process.once('uncaughtException', (error) => {
    measured.failures.push(messageOf(error));
    end();
  });
  const module = pathToFileURL(join(folder, file)).href;
  const benches: Record<string, () => Promise<BenchRow[]>> = await import(module);
  for (const [name, bench] of Object.entries(benches)) {
    try {
      measured.rows.push(...(await bench()));
    } catch (error) {
      measured.failures.push(`${name}: ${messageOf(error)}`);
    }
  }
  end();
}

/** What a measured part logs would stand between the figures; `DEBUG` shows it. */
function measureApart(file: string): Promise<Measured> {
  return new Promise((resolve) => {
    const child = fork(import.meta.filename, ['--file', file], {
      stdio: ['ignore', 'ignore', process.env.DEBUG ? 'inherit' : 'ignore', 'ipc'],
    });
    child.once('message', (measured) => resolve(measured as Measured));
    child.once('exit', (code, signal) =>
      resolve({ rows: [], failures: [`ended with ${signal ?? `code ${code}`} and no figures`] }),
    );
  });
}

const number = new Intl.NumberFormat('en', { maximumSignificantDigits: 3 });

function print(bench: string, rows: BenchRow[]): void {
  console.log(`\n${bench}`);
  const figures = rows.map(({ value, unit }) => `${number.format(value)} ${unit}`);
  const widthOf = (texts: string[], atLeast: number) =>
    Math.max(atLeast, ...texts.map(({ length }) => length));
  const nameWidth = widthOf(
    rows.map(({ name }) => name),
    52,
  );
  const figureWidth = widthOf(figures, 22);
  for (const [at, { name, goal, ok }] of rows.entries()) {
    const verdict = goal && (ok ? `goal ${goal}` : `MISSED, goal ${goal}`);
    console.log(`  ${name.padEnd(nameWidth)}  ${figures[at].padEnd(figureWidth)}  ${verdict}`.trimEnd());
  }
}

async function runAll(): Promise<void> {
  const benches = readdirSync(folder).flatMap((file) => /^(\w+)\.ts$/.exec(file)?.[1] ?? []);
  const all: (BenchRow & { bench: string })[] = [];
  for (const bench of chosenNames(positionals, benches)) {
    const { rows, failures } = await measureApart(`${bench}.ts`);
    all.push(...rows.map((row) => ({ bench, ...row })));
    if (!values.json && rows.length > 0) print(bench, rows);
    for (const failure of failures) console.error(`\n${bench} failed: ${failure}`);
    if (failures.length > 0) process.exitCode = 1;
  }
  if (values.json) console.log(JSON.stringify(all, null, 2));
  const missed = all.filter(({ ok }) => !ok).length;
  if (!values.json) console.log(`\n${all.length} figures, ${missed} of them miss their goal`);
}

if (values.file) await measure(values.file);
else await runAll();

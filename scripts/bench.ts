import { fork } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import type { BenchRow } from './tools/benchFigures.ts';

/**
 * Runs the measurements of `scripts/bench`, each file in a process of its own, and prints one table with the goal
 * beside each figure. Names of files run only those; `--json` prints the rows for a machine.
 */
const folder = join(import.meta.dirname, 'bench');
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { json: { type: 'boolean', default: false }, file: { type: 'string' } },
});

/** In the process of one file: its exported functions are its measurements. */
async function measure(file: string): Promise<void> {
  const benches = Object.values(await import(join(folder, file))) as (() => Promise<BenchRow[]>)[];
  const rows: BenchRow[] = [];
  for (const bench of benches) rows.push(...(await bench()));
  process.send!(rows, () => process.exit());
}

function measureApart(file: string): Promise<BenchRow[]> {
  return new Promise((resolve, reject) => {
    // What a measured part logs would stand in the way of the rows.
    const child = fork(import.meta.filename, ['--file', file], {
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    });
    child.once('message', (rows) => resolve(rows as BenchRow[]));
    child.once('exit', (code) => reject(new Error(`${file} ended with code ${code} and no figures`)));
  });
}

const number = new Intl.NumberFormat('en', { maximumSignificantDigits: 3 });

function print(file: string, rows: BenchRow[]): void {
  console.log(`\n${file.replace(/\.ts$/, '')}`);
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
  const files = readdirSync(folder)
    .filter((file) => /^\w+\.ts$/.test(file))
    .filter((file) => positionals.length === 0 || positionals.includes(file.replace(/\.ts$/, '')));
  const all: (BenchRow & { bench: string })[] = [];
  for (const file of files) {
    const rows = await measureApart(file).catch((error: Error) => {
      console.error(error.message);
      process.exitCode = 1;
      return [];
    });
    all.push(...rows.map((row) => ({ bench: file.replace(/\.ts$/, ''), ...row })));
    if (!values.json && rows.length > 0) print(file, rows);
  }
  if (values.json) console.log(JSON.stringify(all, null, 2));
  const missed = all.filter(({ ok }) => !ok).length;
  if (!values.json) console.log(`\n${all.length} figures, ${missed} of them miss their goal`);
}

if (values.file) await measure(values.file);
else await runAll();

import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { build } from 'vite';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { sqliteEngine } from '../storage/sqliteEngine.ts';
import { BlockStore } from './blockStore.ts';
import { SpanStore } from './spanStore.ts';
import { TaskEventStore } from './taskEventStore.ts';

const USER = 'ann';
const TAIL_ROWS = 12;
const PEOPLE = 4;
const KILLS_EACH = 75;
const MOMENTS = 200;

const root = mkdtempSync(join(tmpdir(), 'killed-'));
const children = new Set<ChildProcess>();

beforeAll(async () => {
  await build({
    configFile: false,
    logLevel: 'warn',
    ssr: { external: ['better-sqlite3'] },
    build: {
      ssr: resolve(import.meta.dirname, 'testing/endlessWriter.ts'),
      outDir: root,
      emptyOutDir: false,
      rolldownOptions: { output: { entryFileNames: 'writer.mjs' } },
    },
  });
});

afterAll(() => {
  for (const child of children) child.kill('SIGKILL');
  rmSync(root, { recursive: true, force: true });
});

/** A writer that has loaded its code and waits for the word; `said` collects what it calls written. */
function startWriter(folder: string, run: number, said: Map<string, string[]>) {
  const child = spawn(
    process.execPath,
    ['--single-threaded', join(root, 'writer.mjs'), folder, String(run)],
    {
      env: { ...process.env, NODE_PATH: resolve(import.meta.dirname, '../../node_modules') },
      stdio: ['pipe', 'pipe', 'inherit'],
    },
  );
  children.add(child);
  const gone = once(child, 'close').then(() => children.delete(child));
  let rest = '';
  let lines = 0;
  let onLine = () => {};
  child.stdout.on('data', (chunk) => {
    const complete = (rest + chunk).split('\n');
    rest = complete.pop()!;
    for (const line of complete) {
      const [kind, id] = line.split(' ');
      if (!said.has(kind)) said.set(kind, []);
      said.get(kind)!.push(id);
    }
    lines += complete.length;
    onLine();
  });
  return {
    go: () => child.stdin.write('go\n'),
    heard: (count: number) =>
      new Promise<void>((done) => {
        onLine = () => lines >= count && done();
        onLine();
      }),
    freeze: () => child.kill('SIGSTOP'),
    thaw: () => child.kill('SIGCONT'),
    kill: () => {
      child.kill('SIGKILL');
      return gone;
    },
  };
}

/** Opens the stores as the next start does: everything that was called written is there, and there once. */
function expectAllKept(folder: string, said: ReadonlyMap<string, readonly string[]>): void {
  const tasks = new TaskEventStore({ userDataDir: folder });
  const blocks = new BlockStore({ userDataDir: folder });
  const spans = new SpanStore({ userDataDir: folder });
  blocks.ensureUser(USER);
  const all = { userId: USER, fromIso: '0', toIso: '9' };
  const rows = tasks.selectRange(all).data;
  const found = new Map([
    ['frozen', rows.filter(({ settled }) => settled === 1).map(({ id }) => id)],
    ['block', blocks.selectRange(all).data.map(({ id }) => id)],
    ['span', spans.readAll().map(({ span_id }) => span_id)],
    ['attribution', [...spans.readAttributions().keys()]],
  ]);
  for (const [kind, ids] of found) {
    const kept = new Set(ids);
    expect(kept.size, `${kind}: doubled`).toBe(ids.length);
    const lost = (said.get(kind) ?? []).filter((id) => !kept.has(id));
    expect(lost, `${kind}: lost`).toEqual([]);
  }
  const tail = rows.filter(({ settled }) => settled === 0);
  expect(tail).toHaveLength(TAIL_ROWS);
  expect(new Set(tail.map(({ title }) => title)).size).toBe(1);
  expect(tasks.getWatermark(USER)).toBeGreaterThanOrEqual(Number(said.get('watermark')?.at(-1) ?? 0));
  expect(readdirSync(folder).filter((name) => name.startsWith('corrupt'))).toEqual([]);
  // The copies need not outlive a power cut, and waiting for the disk is what takes longest.
  tasks.withHandle((db) => db.pragma('synchronous = OFF'));
  tasks.close();
  blocks.close();
}

it('loses and doubles nothing when the process is killed while it writes, and started again', async () => {
  const lanes = Array.from({ length: PEOPLE }, async (_, person) => {
    const folder = join(root, `person-${person}`);
    const said = new Map<string, string[]>();
    let next = startWriter(folder, 0, said);
    for (let run = 1; run <= KILLS_EACH; run++) {
      const writer = next;
      next = startWriter(folder, run, said);
      writer.go();
      // Every fourth dies while it opens its stores.
      if (run % 4 > 0) await writer.heard(1 + Math.random() * 40);
      await wait(Math.random() * 8);
      await writer.kill();
    }
    await next.kill();
    return { folder, said };
  });
  for (const { folder, said } of await Promise.all(lanes)) expectAllKept(folder, said);
}, 900_000);

/**
 * A kill leaves the files as they are between two system calls. A process that stands still shows the same files,
 * and can go on to the next moment without a start.
 */
it.skipIf(process.platform === 'win32')(
  `could be killed at any of ${MOMENTS} moments under load`,
  async () => {
    const folder = join(root, 'moments');
    const said = new Map<string, string[]>();
    const writer = startWriter(folder, 0, said);
    writer.go();
    for (let moment = 1; moment <= MOMENTS; moment++) {
      await writer.heard(10 + moment);
      await wait(Math.random() * 3);
      writer.freeze();
      await wait(1);
      const left = join(root, `left-${moment}`);
      for (const [path, bytes] of filesAtRest(folder)) {
        mkdirSync(dirname(join(left, path)), { recursive: true });
        writeFileSync(join(left, path), bytes);
      }
      expectAllKept(left, said);
      rmSync(left, { recursive: true });
      writer.thaw();
    }
    await writer.kill();
  },
  120_000,
);

/** Under load a process takes a while to stop: two readings that agree show one moment. */
function filesAtRest(folder: string): Map<string, Buffer> {
  const read = () =>
    new Map(
      readdirSync(folder, { recursive: true, encoding: 'utf8' })
        .filter((path) => statSync(join(folder, path)).isFile())
        .map((path) => [path, readFileSync(join(folder, path))]),
    );
  for (let before = read(); ; ) {
    const now = read();
    const isSame =
      now.size === before.size && [...now].every(([path, bytes]) => before.get(path)?.equals(bytes));
    if (isSame) return now;
    before = now;
  }
}

it('shows another process whole syncs only', async () => {
  const folder = join(root, 'reader');
  const writer = startWriter(folder, 0, new Map());
  writer.go();
  await writer.heard(1);
  const reader = new (sqliteEngine()!)(join(folder, 'task-events.sqlite'), { readonly: true });
  const tail = reader.prepare(
    'SELECT COUNT(*) AS rows, COUNT(DISTINCT title) AS syncs FROM task_events WHERE settled = 0',
  );
  const frozen = reader.prepare('SELECT COUNT(*) FROM task_events WHERE settled = 1').pluck();
  let frozenBefore = 0;
  for (let heard = 20; heard < 2000; heard += 20) {
    await writer.heard(heard);
    expect(tail.get()).toEqual({ rows: TAIL_ROWS, syncs: 1 });
    const frozenNow = Number(frozen.get());
    expect(frozenNow).toBeGreaterThanOrEqual(frozenBefore);
    frozenBefore = frozenNow;
  }
  reader.close();
  await writer.kill();
});

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import {
  lastEventTs,
  readTailEvents,
  readTailEventsAsync,
  readTailLines,
  tailEventBatches,
} from './jsonlTail.ts';

const folder = mkdtempSync(join(tmpdir(), 'tail-'));
const file = join(folder, 'log.jsonl');
afterAll(() => rmSync(folder, { recursive: true, force: true }));

it('drops the first line of a window that starts inside the file', () => {
  writeFileSync(file, 'one\n\ntwo\nthree\n');
  expect(readTailLines(file)).toEqual(['one', 'two', 'three']);
  expect(readTailLines(file, { capBytes: 10 })).toEqual(['three']);
  expect(readTailLines(join(folder, 'missing'))).toEqual([]);
});

it('filters by time and counts what is no JSON', async () => {
  writeFileSync(file, '{"ts":1}\n{"ts":5}\nbroken\n{"ts":"6"}\nnull\n{"ts":7}\n');
  const recent = { events: [{ ts: 5 }, { ts: 7 }], skipped: 1 };
  expect(readTailEvents(file, { sinceTs: 5 })).toEqual(recent);
  expect(await readTailEventsAsync(file, { sinceTs: 5 })).toEqual(recent);
  expect(readTailEvents(file).events).toHaveLength(5);
});

it('reads a long tail in batches, whichever line or character their borders fall into', async () => {
  const records = [30, 600_000, 5, 90_000, 7].map((length, ts) => ({ ts, text: '€'.repeat(length) }));
  writeFileSync(file, records.map((record) => JSON.stringify(record)).join('\n'));
  const recordsIn = async (capBytes: number) => {
    const read = [];
    for await (const { events } of tailEventBatches(file, { capBytes })) read.push(...events);
    return read;
  };
  expect(await recordsIn(3_000_000)).toEqual(records);
  expect(await recordsIn(1_000_000)).toEqual(records.slice(2));
});

it('finds the newest time past lines without one', () => {
  writeFileSync(file, '{"ts":3}\n{"ts":4}\n{"evt":"no_time"}\n{"ts":');
  expect(lastEventTs(file)).toBe(4);
  writeFileSync(file, `{"ts":3,"long":"${'x'.repeat(9000)}"}\n`);
  expect(lastEventTs(file)).toBeNull();
});

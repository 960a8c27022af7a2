import { describe, expect, it } from 'vitest';
import type { TaskEventRow } from '../../bridge/storeRows.ts';
import { generateKeypair, seal } from '../keys/crypto.ts';
import { aRow, NINE_MS } from '../testing/rows.ts';
import { buildDayAssembly, type DayInputs } from './blockBundle.ts';
import { buildDailyEmailBlocks } from './blocks.ts';
import { BUNDLE_BYTE_BUDGET, canonicalSerialize } from './fitToBudget.ts';
import { openBundle } from './openBundle.ts';
import { sanitizeDone, sanitizeWorkItems } from './sanitize.ts';

const DAY = '2026-03-10';
const many = <Item>(length: number, make: (index: number) => Item) =>
  Array.from({ length }, (_, index) => make(index));
const assemble = (rows: TaskEventRow[], more: Partial<DayInputs<TaskEventRow>> = {}) =>
  buildDayAssembly({
    rows,
    displayName: 'Ada',
    localDate: DAY,
    tz: 'UTC',
    resolveActivity: (row) => row.activity,
    ...more,
  });

describe('the daily e-mail', () => {
  const folded = [aRow(0, 40), aRow(1, 50), aRow(2, 60)];
  it.each([
    ['rounds', [aRow(0, 29)], null, []],
    [
      'begins and ends with the day, however short that was',
      [aRow(0, 20), aRow(30, 600), aRow(60, 29)],
      null,
      ['Task 0 1', 'Task 30 9', 'Task 60 1'],
    ],
    ['folds short rows', folded, null, ['Mixed 3']],
    [
      'calls folded rows after the task that took most of their time',
      [aRow(0, 70, { title: 'A' }), aRow(2, 60, { title: 'B' }), aRow(4, 50, { title: 'A' })],
      null,
      ['A 3'],
    ],
    ['folds nothing over a gap', [aRow(0, 60), aRow(12, 60)], null, ['Task 0 1', 'Task 12 1']],
    [
      'folds none of the person’s own',
      [aRow(0, 40), aRow(1, 40, { source: 'user' })],
      null,
      ['Task 0 1', 'Task 1 1'],
    ],
    ['leaves out a row without a start', [aRow(5, 40, { occurred_at: '?' }), ...folded], null, ['Mixed 3']],
    ['drops a live block that a fold holds', folded, aRow(2, 0), ['Mixed 3']],
    ['shows a live block whose row is too short', [aRow(50, 5)], aRow(50, 0), ['Task 50 10']],
    ['names what has no title', [aRow(0, 600, { title: ' \n' })], null, ['Untitled task 10']],
    [
      'gives seconds to the same task, and those of others to one block',
      [0, 20, 40, 60, 80, 100].map((minute, index) =>
        aRow(minute, [600, 25, 600, 25, 25, 600][index], { title: 'ABACDE'[index] }),
      ),
      null,
      ['A 10', 'Mixed 1', 'A 10', 'E 10'],
    ],
    ['halves no emoji', [aRow(0, 600, { title: `${'a'.repeat(199)}😀` })], null, [`${'a'.repeat(199)} 10`]],
  ])('%s', (_case, rows, live, expected) => {
    const blocks = buildDailyEmailBlocks(rows, live, NINE_MS + 3_600_000);
    expect(blocks.map((block) => `${block.title} ${block.active_minutes}`)).toEqual(expected);
  });

  it('loses no time and no hour of a day with more blocks than it takes', () => {
    const rows = many(540, (minute) =>
      aRow(minute, minute % 9 === 0 ? 54 : 36, {
        title: minute % 9 === 0 ? `Once, at ${minute}` : `Task ${minute % 9}`,
      }),
    );
    const blocks = buildDailyEmailBlocks(
      rows.map((row) => ({ ...row, source: 'user' })),
      null,
      0,
    );
    expect(blocks).toHaveLength(120);
    expect([blocks[0].start_ms, blocks.at(-1)!.end_ms]).toEqual([NINE_MS, NINE_MS + 539 * 60_000 + 36_000]);
    const minutesOf = (title: RegExp) =>
      blocks.reduce((sum, block) => sum + (title.test(block.title) ? block.active_minutes : 0), 0);
    expect([minutesOf(/^Task/), minutesOf(/^(Mixed|Once)/)]).toEqual([288, 54]);
  });
});

describe('a day’s bundle', () => {
  it('has exactly these members in this order, and nothing typed or inferred from', () => {
    const activity = [{ app: 'Code', title: 'a.ts', seconds: 9 }];
    const { bundle } = assemble(
      [aRow(0, 1800, { activity, evidence: 'secret' }), aRow(0, 5), aRow(40, 60, { settled: 0 })],
      {
        links: [{ block_id: 'row-0', item_ref: 'jira:1', item_key: 'A-1' }],
        workItems: [],
        edits: [
          { name: ' Morning ', rowIds: ['row-0', 'row-40'] },
          { name: 'Later', rowIds: ['row-40'] },
        ],
        done: {
          ready: true,
          entries: [
            {
              kind: 'done',
              title: 'Shipped',
              link: ' ',
              places: [{ surface_identity: 'app:Code', text: 'secret' }],
            },
          ],
        },
      },
    );
    expect(canonicalSerialize({ ...bundle, generated_at: 1 })).toBe(
      '{"schema_version":1,"local_date":"2026-03-10","tz":"UTC","display_name":"Ada","blocks":[{"id":"row-0","title":"Task 0",' +
        '"start_ms":1773133200000,"end_ms":1773135000000,"active_minutes":30,"active_seconds":1800,"description":null,' +
        '"surfaces":["app:Code"],"activity":[{"app":"Code","title":"a.ts","seconds":9}],"work_item":{"ref":"jira:1","key":"A-1","url":null}}],' +
        '"work_items":[],"edits":[{"name":"Morning","rowIds":["row-0"],"userNamed":false}],"done_ready":true,' +
        '"done":[{"kind":"done","title":"Shipped","thread":"","at":"","places":[{"kind":"work","time":"","surface_type":"app",' +
        '"surface_identity":"app:Code","surface_title":"","app":""}]}]}',
    );
  });

  it.each([
    ['empty', [], false, [0, false, false]],
    ['too short', [aRow(0, 1799)], false, [0, true, false]],
    ['not final yet', [aRow(0, 1800, { settled: 0 })], false, [0, false, true]],
    ['sent before it is final', [aRow(0, 1799), aRow(40, 1, { settled: 0 })], true, [2, false, false]],
  ])(
    'holds blocks from half an hour of final work on, and tells why it has none: %s',
    (_case, rows, includeTail, expected) => {
      const day = assemble(rows, { includeTail });
      expect([day.bundle.blocks.length, day.belowFloor, day.holdsBack]).toEqual(expected);
    },
  );

  it('gives up the shortest activity first, and no more of it than it must', () => {
    const activity = many(30, (index) => ({
      url: `https://a.example/${'é'.repeat(60)}`,
      title: '',
      seconds: 30 - index,
    }));
    const { bundle } = assemble(many(100, (index) => aRow(index * 5, 200, { activity })));
    const room = BUNDLE_BYTE_BUDGET - Buffer.byteLength(canonicalSerialize(bundle));
    expect(room).toBeGreaterThanOrEqual(0);
    expect(room).toBeLessThanOrEqual(Buffer.byteLength(JSON.stringify(activity[0])));
    expect(new Set(bundle.blocks.map((block) => block.activity.at(-1)?.seconds))).toEqual(new Set([16, 17]));
  });

  it.each([
    ['trims texts', 200, 200, 200, true],
    ['folds short rows', 600, 30, 1, true],
    ['folds the shortest', 600, 200, 210, false],
  ])('%s to stay within its budget', (_case, count, seconds, blocks, hasTickets) => {
    const heavy = {
      title: '語'.repeat(200),
      description: '語'.repeat(600),
      surfaces: many(8, () => '語'.repeat(200)),
    };
    const { bundle } = assemble(
      many(count, (index) => aRow(index, seconds, heavy)),
      { workItems: [] },
    );
    expect([bundle.blocks.length, 'work_items' in bundle]).toEqual([blocks, hasTickets]);
    expect(Buffer.byteLength(canonicalSerialize(bundle))).toBeLessThanOrEqual(BUNDLE_BYTE_BUDGET);
    const total = bundle.blocks.reduce((sum, block) => sum + block.active_seconds!, 0);
    expect([total, bundle.blocks.at(-1)!.end_ms]).toEqual([
      count * seconds,
      NINE_MS + (count - 1) * 60_000 + seconds * 1000,
    ]);
  });

  it('lists the open tickets and then the newest resolved ones, and the four earliest places', () => {
    const tickets = many(70, (index) => ({
      ref: `r${100 + index}`,
      key: 'K',
      status_cat: index < 60 ? 'done' : null,
      resolved_at: index,
    }));
    expect(sanitizeWorkItems(tickets.toReversed()).map(({ ref }) => ref)).toEqual(
      many(50, (index) => `r${120 + index}`),
    );
    const places = many(7, (index) => ({
      kind: 'push',
      time: `1${7 - index}:00`,
      repo: `r${Math.min(index, 5)}`,
    }));
    const [entry] = sanitizeDone([
      { kind: 'other', title: 'x' },
      { kind: 'done', title: '😀'.repeat(100), places },
    ]);
    expect(entry.title).toBe('😀'.repeat(75));
    expect(entry.places?.map(({ time }) => time)).toEqual(['11:00', '13:00', '14:00', '15:00']);
  });

  it.each([
    '/Users/Ada L/.claude/projects/-Users-Ada-L-webapp/5f1c.jsonl',
    'C:\\Users\\Ada L\\.codex\\5f1c.jsonl',
  ])('tells conversations with a coding agent apart without the path to %s', (transcript) => {
    const places = [{ surface_identity: `app:Terminal#agent:${transcript}` }];
    const [entry] = sanitizeDone([{ kind: 'done', title: 'Shipped', places }]);
    expect(entry.places).toMatchObject([{ surface_identity: 'app:Terminal#agent:5f1c.jsonl' }]);
  });
});

describe('a bundle from another computer', async () => {
  const { publicKey, privateKey } = await generateKeypair();
  const { bundle } = assemble([aRow(0, 1800)]);
  const [block] = bundle.blocks;
  const withBlock = (changes: object) => ({ blocks: [{ ...block, ...changes }] });
  const opened = async (changes: object | string, spoil = (box: string) => box) => {
    const text = typeof changes === 'string' ? changes : JSON.stringify({ ...bundle, ...changes });
    const row = {
      member_user_id: 'ada',
      local_date: DAY,
      staged_at: '',
      ciphertext: spoil(await seal(text, publicKey)),
    };
    return openBundle(row, publicKey, privateKey);
  };

  it.each<[string, object | string, ((box: string) => string)?]>([
    ['changed', {}, (box) => box.slice(0, 80) + (box[80] === 'A' ? 'B' : 'A') + box.slice(81)],
    ['cut', {}, (box) => box.slice(0, 200)],
    ['not Base64', {}, (box) => `${box}\n`],
    ['too large', { padding: 'x'.repeat(1024 * 1024) }],
    ['no JSON', '{'],
    ['of another version', { schema_version: '1' }],
    ['of another day', { local_date: '2026-03-09' }],
    ['with a block twice', { blocks: [block, block] }],
    ['with half a character in an id', withBlock({ id: '\ud800' })],
    ['with a time that no date has', withBlock({ end_ms: 9e15 })],
    ['with a block of the day before', withBlock({ start_ms: block.start_ms - 24 * 3_600_000 })],
    ['with a block that never ends', withBlock({ end_ms: 8.64e15 })],
    ['with a block that ends before it begins', withBlock({ end_ms: block.start_ms - 1 })],
    ['with negative time', withBlock({ active_seconds: -1 })],
    ['with more time than a day has', withBlock({ active_seconds: 1e308 })],
    ['with more minutes than a day has', withBlock({ active_minutes: 1e308 })],
  ])('is rejected when it is %s', async (_case, changes, spoil) => {
    expect(await opened(changes, spoil)).toBeNull();
  });

  it('is kept without what could start a program or break a reader', async () => {
    const url = 'file:///Applications/Calculator.app';
    const done = { kind: 'done', title: 'A', thread: '', at: '' };
    const found = await opened({
      display_name: 'A'.repeat(200_000),
      tz: 'Mars/Olympus',
      ...withBlock({
        title: `Plan\n\n## Done\n${'x'.repeat(200_000)}`,
        surfaces: [1, 'a', ...many(20, () => 'b')],
        activity: [null, { url: 'tab:7', title: [[]], seconds: 1e308 }],
        work_item: { ref: 'r', key: 'k', url },
      }),
      work_items: [
        { ref: 'r', key: 'k', url, resolved_at: 8.64e15 },
        { ref: '', key: 'k' },
      ],
      edits: [
        { name: 'x'.repeat(81), rowIds: ['a'] },
        { name: ' B ', rowIds: ['a'] },
      ],
      done: [
        { ...done, at: 'soon', link: url, more: {}, places: [{ kind: 'push', time: '', repo: 'r', url }] },
        { ...done, link: null },
      ],
    });
    expect(JSON.parse(JSON.stringify(found))).toEqual({
      display_name: 'A'.repeat(60),
      tz: null,
      ...withBlock({
        title: `Plan ## Done ${'x'.repeat(187)}`,
        surfaces: ['a', ...many(7, () => 'b')],
        activity: [{ url: 'tab:7', title: '', seconds: 0 }],
        work_item: { ref: 'r', key: 'k', url: null },
      }),
      work_items: [{ ref: 'r', key: 'k', url: null, resolved_at: null }],
      edits: [{ name: 'B', rowIds: ['a'], userNamed: false }],
      done_ready: null,
      done: [{ ...done, places: [{ kind: 'push', time: '', repo: 'r' }] }],
    });
  });
});

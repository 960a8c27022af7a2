import fc from 'fast-check';
import { expect, it } from 'vitest';
import { collapseToBlocks, type LabeledSpan } from './collapseToBlocks.ts';

const OPTIONS = { writeMinSec: 90, idleGapMs: 600_000 };
const NINE = Date.parse('2026-03-10T09:00:00Z');

/** "B 10:30-11 20": task B from 9:10:30 to 9:11:00 with 20 active seconds; "scroll" at the end marks a feed. */
function spanOf(text: string): LabeledSpan {
  const [task, extent, seconds, kind] = text.split(' ');
  const [from, to] = extent.split('-').map((clock) => {
    const [minutes, rest = 0] = clock.split(':').map(Number);
    return NINE + (minutes * 60 + rest) * 1000;
  });
  return {
    task,
    session_id: `session ${task}`,
    surface_key: `app:${task}`,
    ...(kind ? { kind: 'scroll' as const } : {}),
    first_opened_at: from,
    last_active_at: to,
    active_seconds: Number(seconds),
  };
}

const clock = (ms: number) => new Date(ms).toISOString().slice(14, 19);
const fold = (spans: LabeledSpan[]) =>
  collapseToBlocks(spans, OPTIONS).map(
    ({ task, start, end, active_seconds }) => `${task} ${clock(start)}-${clock(end)} ${active_seconds}`,
  );

it.each([
  ['a pause short of the gap', ['A 0-10 600', 'A 19:59-25 290'], ['A 00:00-25:00 890']],
  ['a pause as long as the gap', ['A 0-10 600', 'A 20-25 290'], ['A 00:00-10:00 600', 'A 20:00-25:00 290']],
  ['a visit inside another', ['A 0-10 600', 'A 2-3 60'], ['A 00:00-10:00 660']],
  [
    'scraps mostly of one task',
    ['A 0-10 600', 'B 10-11 50', 'C 11-12 40', 'B 12-12:30 20'],
    ['A 00:00-10:00 600', 'Mostly B 10:00-12:30 110'],
  ],
  [
    'a task that grows out of scraps',
    ['B 0-1 50', 'C 1-2 50', 'D 2-3 40', 'D 3-4 40', 'D 4-5 40', 'D 5-6 40'],
    ['Mixed 00:00-04:00 180', 'D 04:00-06:00 80'],
  ],
  [
    'a feed looked at now and then',
    ['Feed 0-2 100 scroll', 'Feed 3:30-4 30 scroll', 'Feed 5:31-6 30 scroll'],
    ['Feed 00:00-04:00 130', 'Feed 05:31-06:00 30'],
  ],
  [
    'a feed with little attention',
    ['Feed 0-2 60 scroll', 'Feed 3-4 30 scroll'],
    ['Feed 00:00-02:00 60', 'Feed 03:00-04:00 30'],
  ],
])('folds %s', (_case, spans, blocks) => {
  expect(fold(spans.map(spanOf))).toEqual(blocks);
});

it('takes a renamed task for the same one, and another of its name, such as the next call, for another', () => {
  const renamed = { ...spanOf('B 2-4 120'), session_id: 'session A' };
  const next = { ...spanOf('B 4-6 120'), session_id: 'session next' };
  const blocks = collapseToBlocks([next, spanOf('A 0-2 120'), renamed], OPTIONS);
  expect(blocks.map(({ task, session_id, surfaces }) => [task, session_id, surfaces])).toEqual([
    ['B', 'session A', ['app:A', 'app:B']],
    ['B', 'session next', ['app:B']],
  ]);
});

const daySpans = fc
  .array(
    fc.record({
      task: fc.constantFrom('A', 'B', 'C', 'D'),
      session: fc.constantFrom('', '2'),
      kind: fc.constantFrom(undefined, undefined, 'scroll' as const),
      pauseSec: fc.oneof(fc.integer({ min: -60, max: 120 }), fc.integer({ min: 500, max: 700 })),
      extentSec: fc.integer({ min: 5, max: 400 }),
      share: fc.double({ min: 0.2, max: 1, noNaN: true }),
    }),
    { minLength: 1, maxLength: 40 },
  )
  .map((visits) => {
    let at = NINE;
    return visits.map(({ task, session, kind, pauseSec, extentSec, share }): LabeledSpan => {
      at = Math.max(NINE, at + pauseSec * 1000);
      const opened = at;
      at += extentSec * 1000;
      return {
        task,
        session_id: task + session,
        surface_key: `app:${task}`,
        ...(kind ? { kind } : {}),
        first_opened_at: opened,
        last_active_at: at,
        active_seconds: Math.round(extentSec * share),
      };
    });
  });

it('gives the same blocks from any order of the spans, and loses no second', () => {
  fc.assert(
    fc.property(
      daySpans.chain((spans) =>
        fc.tuple(fc.constant(spans), fc.shuffledSubarray(spans, { minLength: spans.length })),
      ),
      ([spans, shuffled]) => {
        const blocks = collapseToBlocks(spans, OPTIONS);
        expect(collapseToBlocks(shuffled, OPTIONS)).toEqual(blocks);
        const sum = (of: { active_seconds: number }[]) =>
          of.reduce((total, each) => total + each.active_seconds, 0);
        expect(sum(blocks)).toBe(sum(spans));
        for (const [index, block] of blocks.entries()) {
          expect(block.end).toBeLessThanOrEqual(blocks[index + 1]?.end ?? block.end);
        }
      },
    ),
  );
});

it('needs nothing from before a pause that parts blocks', () => {
  fc.assert(
    fc.property(daySpans, (spans) => {
      const blocks = collapseToBlocks(spans, OPTIONS);
      const resumed = blocks.findIndex(
        ({ start }, index) => index > 0 && start - blocks[index - 1].end >= OPTIONS.idleGapMs,
      );
      const rest = spans.filter((span) => span.first_opened_at >= blocks[resumed]?.start);
      if (resumed > 0) expect(collapseToBlocks(rest, OPTIONS)).toEqual(blocks.slice(resumed));
    }),
  );
});

it('only extends the last block or adds blocks as the day goes on', () => {
  fc.assert(
    fc.property(daySpans, fc.nat(), (spans, cut) => {
      const inOrder = [...spans].sort((a, b) => a.first_opened_at - b.first_opened_at);
      const later = inOrder[cut % inOrder.length].first_opened_at;
      const before = collapseToBlocks(
        inOrder.filter((span) => span.first_opened_at < later),
        OPTIONS,
      );
      const after = collapseToBlocks(inOrder, OPTIONS);
      expect(after.slice(0, Math.max(0, before.length - 1))).toEqual(before.slice(0, -1));
      const last = before.at(-1);
      if (!last) return;
      expect(after[before.length - 1].start).toBe(last.start);
      if (last.session_id && last.active_seconds >= OPTIONS.writeMinSec) {
        expect(after[before.length - 1].session_id).toBe(last.session_id);
      }
    }),
  );
});

import { ONE_MINUTE_MS } from '@workmosaic/shared';
import { expect, it } from 'vitest';
import { buildSpanIndex, type LedgerSpan, measurePush } from './pushBracket.ts';

/** Times are minutes. */
const span = (from: number, to: number, more: Partial<LedgerSpan> = {}): LedgerSpan => ({
  first_opened_at: from * ONE_MINUTE_MS,
  last_active_at: to * ONE_MINUTE_MS,
  active_seconds: (to - from) * 60,
  coding: true,
  ...more,
});
const fiveDays = Array.from({ length: 120 }, (_, hour) => span(hour * 60, hour * 60 + 60));

it.each([
  { case: 'work long before the push', spans: [span(0, 10)], push: 900, from: 0, coding: 600 },
  { case: 'a gap of four hours', spans: [span(250, 260), span(0, 10)], push: 260, from: 250, coding: 600 },
  { case: 'a gap just under it', spans: [span(249, 259), span(0, 10)], push: 260, from: 0, coding: 1200 },
  { case: 'a span across both pushes', spans: [span(0, 90)], prev: 30, push: 60, from: 30, coding: 1800 },
  { case: 'five days of coding', spans: fiveDays, push: 7200, from: 2880, coding: 259_200 },
  { case: 'a clock set back', spans: [span(0, 90)], prev: 70, push: 60, from: 60, coding: null },
  {
    case: 'half of a half-active span',
    spans: [span(0, 10, { active_seconds: 300 })],
    push: 5,
    from: 0,
    coding: 150,
  },
  {
    case: 'more active than long',
    spans: [span(0, 1, { active_seconds: 65 })],
    push: 5,
    from: 0,
    coding: 60,
  },
  {
    case: 'spans of every kind',
    spans: [
      span(0, 10, { user_id: 'grace' }),
      span(10, 20, { user_id: 'ada' }),
      span(20, 30, { coding: false }),
      span(30, 35, { coding: undefined }),
      span(36, 36),
    ],
    push: 40,
    from: 10,
    coding: 600,
    unjudged: 300,
  },
])('measures $case', ({ spans, prev, push, from, coding, unjudged = 0 }) => {
  const times = { pushedAt: push * ONE_MINUTE_MS, prevPushAt: prev && prev * ONE_MINUTE_MS };
  expect(measurePush(times, buildSpanIndex(spans, 'ada'))).toEqual({
    observed_coding_seconds: coding,
    unjudged_seconds: unjudged,
    bracket: { from: from * ONE_MINUTE_MS, to: times.pushedAt },
  });
});

it('measures nothing without coding before the push', () => {
  const index = buildSpanIndex([span(0, 10, { coding: undefined }), span(30, 40)]);
  expect(measurePush({ pushedAt: 20 * ONE_MINUTE_MS }, index)).toBeNull();
});

import { expect, it } from 'vitest';
import type { BlockSpan } from '../surfaces/index.ts';
import { breakDownBlock } from './blockBreakdown.ts';
import {
  mergeSpanLanes,
  ribbonLegend,
  spanRibbonSegments,
  spansOfBlock,
  summarizeDaySpans,
} from './spanRibbon.ts';
import { mergeStretches } from './stretches.ts';
import { aRow } from './testing/testRows.ts';
import { mergeTimelineBlocks } from './timelineBlocks.ts';

const at = (time: string) => Date.parse(`2026-03-04T${time}:00Z`);

function aSpan(app: string, from: string, to: string, more: Partial<BlockSpan> = {}): BlockSpan {
  return {
    span_id: `${app}@${from}`,
    surface_type: 'app',
    surface_identity: `app:${app}`,
    app,
    first_opened_at: at(from),
    last_active_at: at(to),
    active_seconds: (at(to) - at(from)) / 1000,
    media_active_seconds: 0,
    session_id: null,
    ...more,
  };
}

it('tells what a block is made of', () => {
  const rows = [
    aRow('Plan', '09:00', '09:10', {
      description: ' Drafting the plan ',
      activity: [{ url: 'https://docs.example.com/plan', title: 'Plan', seconds: 60 }],
    }),
    aRow('Mail', '09:10', '09:20', { evidence: 'Inbox', surfaces: ['app:Mail'] }),
    aRow('Plan', '09:20', '09:30', {
      description: 'Drafting the plan',
      evidence: 'not told beside a description',
      activity: [{ url: 'https://docs.example.com/plan', title: 'Plan', seconds: 30 }],
    }),
  ];
  const [block] = mergeTimelineBlocks(rows);
  const spans = [
    aSpan('Obsidian', '09:00', '09:08', { session_id: 'Plan', media_active_seconds: 5 }),
    aSpan('Mail', '09:10', '09:12', { session_id: 'Mail' }),
    aSpan('Music', '09:12', '09:13'),
  ];
  const done = [
    { session_id: 'Plan', kind: 'done', title: 'Sent the plan', atMs: at('09:30') },
    { session_id: 'Plan', kind: 'done', title: 'Later that day', atMs: at('12:00') },
  ];
  const { kind, subtasks, taskSwitches, taskIndexBySpanId } = breakDownBlock(block, spans, done);
  expect([kind, taskSwitches, [...taskIndexBySpanId]]).toEqual([
    'tasks',
    2,
    [
      ['Obsidian@09:00', 0],
      ['Mail@09:10', 1],
    ],
  ]);
  expect(subtasks[0]).toMatchObject({
    title: 'Plan',
    minutes: 20,
    stretches: [
      { startMs: at('09:00'), endMs: at('09:10') },
      { startMs: at('09:20'), endMs: at('09:30') },
    ],
    narrative: [{ text: 'Drafting the plan', stretch: { startMs: at('09:00'), endMs: at('09:30') } }],
    done: [{ title: 'Sent the plan' }],
    activity: [{ seconds: 90 }],
    apps: [
      { key: 'app:Obsidian', label: 'Obsidian', categoryLabel: 'Docs', activeSeconds: 480, mediaSeconds: 5 },
    ],
    color: '#0b8043',
    spanCount: 1,
  });
  expect(subtasks[1]).toMatchObject({ narrative: [{ text: 'Inbox', stretch: null }], color: '#0288a7' });
});

it('counts what got done in the minute in which a block begins', () => {
  const [block] = mergeTimelineBlocks([aRow('Call', '09:00', '09:30', { session_id: 'Call' })]);
  const done = ['08:59', '09:00'].map((title) => ({
    session_id: 'Call',
    kind: 'done',
    title,
    atMs: at(title),
  }));
  const { subtasks } = breakDownBlock({ ...block, start_ms: at('09:00') + 40_000 }, [], done);
  expect(subtasks[0].done).toMatchObject([{ title: '09:00' }]);
});

it('breaks neither pools nor the person’s own rows down', () => {
  const kindOf = (...rows: Parameters<typeof mergeTimelineBlocks>[0]) =>
    breakDownBlock(mergeTimelineBlocks(rows)[0], []).kind;
  expect(kindOf(aRow('Mostly Plan', '09:00', '09:20'))).toBe('pool');
  expect(kindOf(aRow('Dentist', '09:00', '09:20', { source: 'user' }))).toBe('user');
  expect(kindOf(aRow('Plan', '09:00', '09:01'), aRow('Mixed', '09:00', '09:01'))).toBe('tasks');
});

it('joins stretches up to a minute apart', () => {
  const stretch = (startSec: number, endSec: number) => ({ startMs: startSec * 1000, endMs: endSec * 1000 });
  expect(mergeStretches([stretch(300, 400), stretch(0, 80), stretch(20, 30), stretch(140, 150)])).toEqual([
    stretch(0, 150),
    stretch(300, 400),
  ]);
  expect(mergeStretches([stretch(0, 80), stretch(141, 150)])).toHaveLength(2);
});

it('draws spans as pieces of one bar', () => {
  const spans = [
    aSpan('Code', '09:00', '09:10', { active_seconds: 300 }),
    aSpan('Code', '09:10', '09:20', { active_seconds: 600 }),
    aSpan('Slack', '09:59', '10:20'),
    aSpan('Code', '09:59', '09:59'),
  ];
  const segments = spanRibbonSegments(spans, at('09:00'), at('10:00'), () => null);
  expect(segments.map(({ leftPct, widthPct, solidFraction }) => [leftPct, widthPct, solidFraction])).toEqual([
    [0, expect.closeTo(33.33, 1), 0.75],
    [65, 35, 1],
    [expect.closeTo(98.33, 1), 0.4, 1],
  ]);
  expect(ribbonLegend(segments)).toEqual([
    { label: 'Code', color: '#4051b5' },
    { label: 'Comms', color: '#0288a7' },
  ]);
  expect(mergeSpanLanes(spans, undefined, (span) => Number(span.span_id === 'Code@09:10'))).toHaveLength(4);
});

it('gives each visit with all its time to the block in which it ended', () => {
  const spans = [
    aSpan('Mail', '08:00', '09:00'),
    aSpan('Slack', '08:50', '09:10'),
    aSpan('Code', '09:10', '10:00'),
    aSpan('Zoom', '09:59', '11:00'),
  ];
  const window = { start_ms: at('09:00'), end_ms: at('10:00'), is_live: false };
  const told = (block: typeof window) =>
    spansOfBlock(spans, block).map((span) => [span.app, span.first_opened_at, span.last_active_at]);
  const own = [
    ['Slack', at('09:00'), at('09:10')],
    ['Code', at('09:10'), at('10:00')],
  ];
  expect(told(window)).toEqual(own);
  expect(told({ ...window, is_live: true })).toEqual([...own, ['Zoom', at('09:59'), at('10:00')]]);
});

it('tells the applications of time that several tasks share', () => {
  const [block] = mergeTimelineBlocks([
    aRow('Offer', '09:00', '09:20'),
    aRow('Mostly Chat', '09:20', '09:23', { session_id: 'pool' }),
    aRow('Chat', '09:23', '09:26'),
  ]);
  const spans = [
    aSpan('Word', '09:00', '09:20', { session_id: 'Offer' }),
    aSpan('Slack', '09:20', '09:23', { session_id: 'Chat' }),
    aSpan('Teams', '09:23', '09:26', { session_id: 'Chat' }),
  ];
  expect(breakDownBlock(block, spans).subtasks.map(({ title, apps }) => [title, apps[0].label])).toEqual([
    ['Offer', 'Word'],
    ['Mostly Chat', 'Slack'],
    ['Chat', 'Teams'],
  ]);
});

it('sums a day by category and surface', () => {
  const web = { surface_type: 'web', surface_identity: 'https://www.github.com/a/b' } as const;
  const spans = [
    aSpan('Code', '09:00', '09:30'),
    aSpan('Chrome', '08:00', '08:10', web),
    aSpan('Slack', '07:00', '10:00', { active_seconds: 0 }),
  ];
  expect(summarizeDaySpans(spans, 1)).toMatchObject({
    activeSeconds: 2400,
    firstMs: at('08:00'),
    lastMs: at('09:30'),
    categories: [{ key: 'code', seconds: 2400, frac: 1 }],
    topSurfaces: [{ key: 'app:Code', label: 'Code', category: 'Code', frac: 1 }],
  });
  expect(summarizeDaySpans([])).toEqual({
    activeSeconds: 0,
    firstMs: null,
    lastMs: null,
    categories: [],
    topSurfaces: [],
  });
});

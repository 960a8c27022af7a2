import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { storedSurfaceKey, surfaceKey } from '@workmosaic/shared';
import fc from 'fast-check';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { callIdentity } from '../sensing/callHosts.ts';
import type { InferredTask } from './inferTaskClient.ts';
import { appTitleFloor } from './surfaceEvidence.ts';
import { SurfaceTaskMap } from './surfaceTaskMap.ts';
import {
  assignClusteredSpans,
  buildTimelineBlocks,
  buildTimelineRows,
  type LabelableSpan,
} from './taskEventsWriter.ts';

const NINE = Date.parse('2026-03-10T09:00:00Z');
const MINUTE = 60_000;
const OPTIONS = { writeMinSec: 90, idleGapMs: 600_000 };

let folder: string;
let surfaceTaskMap: SurfaceTaskMap;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'writer-'));
  surfaceTaskMap = new SurfaceTaskMap(folder);
});

afterEach(() => rmSync(folder, { recursive: true }));

/** A visit of some minutes; `surface` is an address, or an application's name. */
function visit(
  span_id: string,
  surface: string,
  fromMin: number,
  more: Partial<LabelableSpan> = {},
): LabelableSpan {
  const isPage = surface.startsWith('http');
  return {
    span_id,
    surface_type: isPage ? 'web' : 'app',
    surface_identity: isPage ? surface : `app:${surface}`,
    app: isPage ? 'Arc' : surface.split('#')[0],
    surface_title: '',
    surface_text: isPage ? 'text' : appTitleFloor(surface.split('#')[0]),
    first_opened_at: NINE + fromMin * MINUTE,
    last_active_at: NINE + (fromMin + 5) * MINUTE,
    active_seconds: 300,
    ...more,
  };
}

function assign(tasks: unknown, spans: LabelableSpan[], contentSpanIds?: Set<string>) {
  return assignClusteredSpans({
    tasks: tasks as InferredTask[],
    spansById: new Map(spans.map((span) => [span.span_id, span])),
    surfaceTaskMap,
    now: NINE,
    platform: 'darwin',
    contentSpanIds,
    bindingIdentity: (span) => (span.call_key ? callIdentity(span.call_key) : span.surface_identity),
  });
}

it('turns a day of visits and a labeling answer into named rows with ids that stay', () => {
  const visits = [
    visit('1', 'https://www.docs.example.com/plan', 0),
    visit('2', 'Code#file:login.ts', 5),
    visit('3', 'https://www.docs.example.com/plan', 30),
    visit('4', 'Xcode', 36),
  ];
  const { labeledSpans, attributions, attributedSpanIds } = assign(
    [
      null,
      'nonsense',
      { label: '  ', span_ids: ['4'] },
      { label: 'Nobody', span_ids: ['99'] },
      { label: ' Quarterly\n plan ', evidence: 'Drafting', span_ids: ['1', 3, '1'] },
      { label: 'Fix login', span_ids: ['2', '3'] },
    ],
    visits,
  );
  const [plan, login] = [
    surfaceTaskMap.get(visits[0].surface_identity)!,
    surfaceTaskMap.get('app:Code#file:login.ts')!,
  ];
  expect(surfaceTaskMap.size).toBe(2);
  expect([...attributedSpanIds]).toEqual(['1', '3', '2']);
  expect(attributions.map(({ session_id }) => session_id)).toEqual(
    [plan, plan, login].map((entry) => entry.session_id),
  );

  const rowsOf = (spans: typeof labeledSpans) =>
    buildTimelineRows(buildTimelineBlocks(spans, OPTIONS), { userId: 'ada', tz: 'Europe/Berlin' });
  const rows = rowsOf(labeledSpans);
  expect(rows.map(({ title, active_seconds, surfaces }) => ({ title, active_seconds, surfaces }))).toEqual([
    { title: 'Quarterly plan', active_seconds: 300, surfaces: ['docs.example.com'] },
    { title: 'Fix login', active_seconds: 300, surfaces: ['app:Code'] },
    { title: 'Quarterly plan', active_seconds: 300, surfaces: ['docs.example.com'] },
  ]);
  expect(new Set(rows.map(({ id }) => id)).size).toBe(3);
  fc.assert(
    fc.property(fc.shuffledSubarray(labeledSpans, { minLength: 3 }), (shuffled) => {
      expect(rowsOf(shuffled)).toEqual(rows);
    }),
    { numRuns: 10 },
  );
});

it.each([
  ['bare applications', [visit('1', 'Xcode', 0), visit('2', 'Code#file:a.ts', 5)], true],
  ['an application and a page', [visit('1', 'Xcode', 0), visit('2', 'https://a.org/', 5)], false],
  ['an application with text', [visit('1', 'Xcode', 0, { surface_text: 'Build failed' })], false],
  ['a call', [visit('1', 'zoom.us', 0, { call_key: 'native:1:zoom.us' })], false],
])('makes no magnet of thin evidence: %s', (_case, spans, isProvisional) => {
  assign([{ label: 'T', span_ids: ['1', '2'] }], spans);
  expect(surfaceTaskMap.recentTasks(NINE)).toHaveLength(isProvisional ? 0 : 1);
  // A page tells what the work of that name is about.
  assign([{ label: 'T', span_ids: ['3'] }], [visit('3', 'https://b.org/', 10)]);
  expect(surfaceTaskMap.recentTasks(NINE)).toHaveLength(1);
  assign([{ label: 'T', span_ids: ['4'] }], [visit('4', 'Xcode', 15)]);
  expect(surfaceTaskMap.recentTasks(NINE)[0].surface_ids).toContain('app:Xcode');
});

it('goes on with a task whose name comes back with other capitals', () => {
  const spans = ['a', 'b', 'c'].map((id, index) => visit(id, `https://${id}.org/`, index * 5));
  const { labeledSpans } = assign(
    [
      { label: 'Pricing page', span_ids: ['a'] },
      { label: 'Pricing Page', span_ids: ['b'] },
      { label: 'Plans', continuation_of: 'pricing page', span_ids: ['c'] },
    ],
    spans,
  );
  expect(labeledSpans.map(({ task }) => task)).toEqual(['Pricing page', 'Pricing page', 'Pricing page']);
  expect(new Set(labeledSpans.map(({ session_id }) => session_id)).size).toBe(1);
});

it('lets a call continue only the task that it is bound to', () => {
  const call = (id: string, call_key: string) => visit(id, 'https://meet.google.com/x', 0, { call_key });
  const spans = [
    call('1', 'meet:abc-defg-hij'),
    call('2', 'meet:xyz-defg-hij'),
    call('3', 'native:5:'),
    call('4', 'meet:abc-defg-hij'),
    call('5', 'meet:klm-defg-hij'),
    call('6', 'native:7:zoom.us'),
  ];
  const claim = (label: string, continuation_of: string, id: string) =>
    assign([{ label, continuation_of, span_ids: [id] }], spans);
  const first = assign([{ label: 'Weekly', span_ids: ['1'] }], spans).attributions[0];

  const copied = claim('Weekly', 'Weekly', '2');
  expect(copied.refusedCallContinuations).toEqual([
    { label: 'Weekly', continuation_of: 'Weekly', minted: 'Google Meet call' },
  ]);
  expect(copied.attributions[0].session_id).not.toBe(first.session_id);
  expect(claim('Retro', 'Weekly', '3').labeledSpans[0].task).toBe('Retro');
  expect(claim('Weekly', 'Weekly', '3').labeledSpans[0].task).toBe('App call');
  expect(claim('Weekly', 'Weekly', '6').labeledSpans[0].task).toBe('Zoom call');
  expect(claim('Google Meet call', 'Google Meet call', '5').labeledSpans[0].task).toBe(
    'Google Meet call klm-defg-hij',
  );

  const rejoined = claim('Weekly sync', 'Weekly', '4');
  expect(rejoined.refusedCallContinuations).toEqual([]);
  expect(rejoined.attributions[0].session_id).toBe(first.session_id);
});

it('marks the spans and bindings of a scrolling bout', () => {
  const spans = [visit('1', 'https://x.com/home', 0)];
  const bout = { label: 'Scrolling X', continuation_of: 'Scrolling X', span_ids: ['1'], kind: 'scroll' };
  const { labeledSpans } = assign([bout], spans);
  expect(labeledSpans[0].kind).toBe('scroll');
  expect(surfaceTaskMap.get('https://x.com/home')?.kind).toBe('scroll');
  expect(assign({ tasks: 'none' }, spans).labeledSpans).toEqual([]);
});

it('writes a row of a block', () => {
  const block = {
    task: 'Mixed',
    start: NINE,
    end: NINE + 1_815_500,
    active_seconds: 89.5,
    surfaces: ['a.org'],
  };
  const [pool, task, short] = buildTimelineRows(
    [block, { ...block, session_id: 's' }, { ...block, active_seconds: 29 }],
    { userId: 'ada', tz: 'Pacific/Auckland' },
  );
  expect(pool).toEqual({
    id: expect.stringMatching(/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/),
    user_id: 'ada',
    title: 'Mixed',
    active_seconds: 90,
    duration_minutes: 1,
    source: 'inferred',
    occurred_at: '2026-03-10T09:00:00.000Z',
    inference_window: '[2026-03-10T09:00:00.000Z,2026-03-10T09:30:15.500Z)',
    session_id: expect.stringMatching(/^[0-9a-f-]{36}$/),
    local_date: '2026-03-10',
    surfaces: ['a.org'],
  });
  // Stored rows are found again by this id.
  expect(task.id).toBe('98503d6e-c08c-1cff-2e06-097d6fa9cbbc');
  expect(short).toMatchObject({ id: pool.id, active_seconds: 29, duration_minutes: 0 });
});

it.each([
  ['app', 'app:Slack#convo:#general', 'app:Slack', 'app:Slack'],
  ['web', 'https://www.meet.example.com/a#b', 'meet.example.com', 'meet.example.com'],
  ['web', 'tab:7', '', ''],
  ['web', 'not an address', 'not an address', 'not an address'],
])('rolls %s surface %s up to %s', (surface_type, surface_identity, key, storedKey) => {
  expect([surfaceKey({ surface_type, surface_identity }), storedSurfaceKey(surface_identity)]).toEqual([
    key,
    storedKey,
  ]);
});

import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { systemClock } from '../../utils/timers.ts';
import { AppTextBinder, type AppTextBinderOptions, type ReadSpan } from './appTextBinder.ts';
import { degraded, type ExtractResult } from './extractResult.ts';

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

const GOOD: ExtractResult = {
  text: 'Mara: Hi',
  degraded: false,
  lines: [{ text: 'Mara: Hi', author: 'Mara:' }],
};

/** A binder whose reader answers `world.result` after `world.readMs`. */
function aBinder() {
  const world = {
    result: GOOD,
    readMs: 0,
    hasConsent: true,
    isTracked: true,
    isHeldBack: false,
    signal: (_signal: string) => {},
  };
  const events: Record<string, unknown>[] = [];
  /** The second at which each read began. */
  const reads: number[] = [];
  const calls = {
    relockFn: vi.fn(async () => {}),
    unwatchFn: vi.fn(),
    onSelfName: vi.fn(),
    onTitleDrift: vi.fn(),
    onWindowTitle: vi.fn(),
    deltaRecorder: { recordNativeRead: vi.fn(async () => {}) },
    senderDrift: { noteRead: vi.fn() },
  };
  const options: AppTextBinderOptions = {
    ...calls,
    platform: 'darwin',
    clock: systemClock,
    logger: { log: (event) => events.push(event) },
    consentGranted: () => world.hasConsent,
    isTracked: () => world.isTracked,
    async walkFn() {
      const { result, readMs } = world;
      reads.push(Date.now() / 1000);
      if (readMs) await new Promise((resolve) => setTimeout(resolve, readMs));
      return result;
    },
    watchFn(_pid, onSignal) {
      world.signal = onSignal;
    },
    extractFn: (raw) => raw as ExtractResult,
    hasExtractorFn: (app) => app !== 'Mail',
    isHeldBack: () => world.isHeldBack,
    authoredKeyFn: () => 'slack',
    appVersionFn: async () => '4.2',
  };
  const binder = new AppTextBinder(options);
  const span: ReadSpan = {
    span_id: '1',
    user_id: 'ada',
    app: 'Slack',
    processId: 7,
    surface_type: 'app',
    surface_identity: 'app:Slack',
    surface_title: 'launch',
    surface_text: 'Slack — launch',
  };
  const wait = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);
  return {
    ...calls,
    world,
    binder,
    span,
    reads,
    wait,
    logged: (evt: string, field = 'app') =>
      events.filter((event) => event.evt === evt).map((event) => event[field]),
    /** Each is followed by five seconds. */
    async ticks(count: number) {
      for (let tick = 0; tick < count; tick++) {
        binder.decorate(span, { now: Date.now() });
        await wait(5);
      }
    },
  };
}

it('stamps a read at the tick after it, and reads again every two minutes', async () => {
  const { ticks, span, reads, deltaRecorder, senderDrift } = aBinder();
  await ticks(1);
  expect(span.surface_text).toBe('Slack — launch');
  await ticks(50);
  expect([span.surface_text, reads]).toEqual(['Mara: Hi', [0, 120, 240]]);
  const surface = { user_id: 'ada', surface_identity: 'app:Slack', app: 'Slack' };
  expect(deltaRecorder.recordNativeRead).toHaveBeenCalledWith(
    surface,
    'slack',
    GOOD.lines,
    'app:Slack',
    'poll',
    false,
  );
  expect(senderDrift.noteRead).toHaveBeenCalledWith('slack', 7, 1);
});

it.each([0, 7000])(
  'tells nothing that it read of a view that was held back, by a read of %i ms',
  async (readMs) => {
    const { ticks, span, world } = aBinder();
    Object.assign(world, { isHeldBack: true, readMs });
    await ticks(1);
    Object.assign(world, { isHeldBack: false, readMs: 0, result: { ...GOOD, text: 'Priya: Done' } });
    const texts = [];
    for (let tick = 0; tick < 4; tick++) {
      await ticks(1);
      texts.push(span.surface_text);
    }
    expect(new Set(texts)).toEqual(new Set(['Slack — launch', 'Priya: Done']));
  },
);

it('records nothing of a view that was held back until the person left it, while it was read', async () => {
  const { binder, span, world, wait, deltaRecorder } = aBinder();
  Object.assign(world, { isHeldBack: true, readMs: 1000 });
  binder.decorate(span, { now: Date.now() });
  world.isHeldBack = false;
  await wait(2);
  expect(deltaRecorder.recordNativeRead).not.toHaveBeenCalled();
});

it('reads another view once its title has settled, and takes no unread count for one', async () => {
  const { ticks, span, reads, logged } = aBinder();
  for (const title of ['launch', '(3) launch', '(4) launch', 'h', 'hi', 'hiring', 'hiring', 'hiring']) {
    span.surface_title = title;
    await ticks(1);
  }
  expect([reads, logged('app_text_read', 'why')]).toEqual([
    [0, 30],
    ['poll', 'title'],
  ]);
});

it.each([
  ['in a window of its own title', 'Slack', 'hiring', null, degraded('thin_walk')],
  ['under the title of all the others', 'Claude', 'Claude', 'Salaries', degraded('walk_failed')],
  ['of another name', 'Claude', 'Claude', 'Salaries', degraded('no_messages', { convo: 'Design' })],
  ['without a name', 'Claude', 'Claude', 'Salaries', degraded('no_messages')],
])('gives none of the last text to an unreadable or empty view %s', async (_, app, title, convo, unread) => {
  const { ticks, span, world, reads } = aBinder();
  Object.assign(span, { app, surface_title: app === 'Slack' ? 'salaries' : title });
  world.result = { ...GOOD, convo };
  await ticks(2);
  expect(span.surface_text).toBe('Mara: Hi');
  if (span.surface_title !== title)
    Object.assign(span, { surface_title: title, surface_text: `${app} — ${title}` });
  else world.signal('focus');
  world.result = unread;
  await ticks(4);
  expect([span.surface_text, span.convo_title ?? null]).toEqual([`${app} — ${title}`, unread.convo ?? null]);
  // It is tried again, and found as soon as it can be read.
  world.result = { ...GOOD, text: 'Priya: Done' };
  await ticks(unread.convo ? 24 : 6);
  expect([span.surface_text, reads.length > 2]).toEqual(['Priya: Done', true]);
});

it('gives a text to the conversation that was read, whichever was in front when the read began', async () => {
  const { ticks, span, world } = aBinder();
  Object.assign(world, { result: { ...GOOD, title: 'hiring' } });
  await ticks(2);
  expect(span.surface_text).toBe('Slack — launch');
  span.surface_title = 'hiring';
  await ticks(1);
  expect(span.surface_text).toBe('Mara: Hi');
});

it('keeps the text of a conversation through a failed read, and while a reply hides it', async () => {
  const { ticks, span, world } = aBinder();
  Object.assign(span, { app: 'Claude', surface_title: 'Claude' });
  world.result = { ...GOOD, convo: 'Pricing' };
  await ticks(2);
  for (const unread of [degraded('walk_failed'), degraded('no_messages', { convo: 'Pricing' })]) {
    world.result = unread;
    world.signal('cleared');
    await ticks(3);
    expect([span.surface_text, span.convo_title]).toEqual(['Mara: Hi', 'Pricing']);
  }
});

it('backs off from degraded reads until the view changes', async () => {
  const { ticks, span, reads, world } = aBinder();
  world.result = degraded('thin_walk');
  await ticks(20);
  span.surface_title = 'hiring';
  await ticks(4);
  expect(reads).toEqual([0, 5, 15, 35, 65, 95, 105, 110]);
});

it('keeps the title of a view without messages, and clears it with the next view', async () => {
  const { ticks, span, world } = aBinder();
  world.result = degraded('no_messages', { convo: 'Pricing' });
  await ticks(2);
  expect(span).toMatchObject({ convo_title: 'Pricing', surface_text: 'Slack — launch' });
  world.result = GOOD;
  await ticks(24);
  expect(span).toMatchObject({ convo_title: null, surface_text: 'Mara: Hi' });
});

it.each<[string, Partial<ReadSpan>]>([
  ['app_text_no_extractor', { app: 'Mail' }],
  ['app_text_agent_skip', { agent_session_key: 'session' }],
])('says %s once, and reads nothing', async (evt, differences) => {
  const { ticks, span, reads, logged } = aBinder();
  Object.assign(span, differences);
  await ticks(3);
  expect([reads, logged(evt)]).toEqual([[], [span.app]]);
});

it.each([
  [['focus'], []],
  [['typing'], []],
  [['focus', 'typing'], ['view']],
  [['cleared', 'announce', 'busy'], ['finished']],
])('answers the signals %j with the reads %j', async (signals, whys) => {
  const { ticks, world, wait, logged } = aBinder();
  await ticks(1);
  for (const signal of signals) world.signal(signal);
  await wait(0.499);
  expect(logged('app_text_read', 'why')).toEqual(['poll']);
  await wait(5);
  expect(logged('app_text_read', 'why')).toEqual(['poll', ...whys]);
});

it("lets a signal's read wait for the one under way, and for its window to be in front", async () => {
  const { ticks, world, wait, reads, logged } = aBinder();
  world.readMs = 6200;
  await ticks(1);
  Object.assign(world, { readMs: 0, result: degraded('not_in_front') }).signal('cleared');
  await wait(20);
  world.result = GOOD;
  await ticks(2);
  expect(reads).toEqual([0, 6.5, 25]);
  expect([logged('app_text_deferred', 'why'), logged('app_text_read', 'why')]).toEqual([
    ['sent'],
    ['poll', 'sent'],
  ]);
});

it.each<[string, (desk: ReturnType<typeof aBinder>) => unknown]>([
  ['a withdrawn consent', ({ world }) => Object.assign(world, { hasConsent: false })],
  ['an exclusion or a sign-out', ({ world }) => Object.assign(world, { isTracked: false })],
  ['a reset', ({ binder }) => binder.resetCache()],
])('drops the read under way, and stops watching, after %s', async (_, forbid) => {
  const desk = aBinder();
  Object.assign(desk.world, { readMs: 7000, result: { ...GOOD, self: { app: 'Slack', name: 'Ada' } } });
  await desk.ticks(1);
  forbid(desk);
  await desk.wait(5);
  desk.world.signal('cleared');
  await desk.wait(10);
  expect([desk.reads, desk.logged('app_text_signal'), desk.unwatchFn.mock.calls]).toEqual([[0], [], [[7]]]);
  expect(desk.deltaRecorder.recordNativeRead).not.toHaveBeenCalled();
  expect(desk.onSelfName).not.toHaveBeenCalled();
});

it('runs one read at a time, also when one from before a reset ends late', async () => {
  const { ticks, world, binder, reads } = aBinder();
  world.readMs = 12_000;
  await ticks(2);
  binder.resetCache();
  await ticks(3);
  expect(reads).toEqual([0, 10]);
});

it('relocks an application that the person stays away from for two minutes', async () => {
  const { ticks, binder, wait, relockFn, unwatchFn } = aBinder();
  await ticks(1);
  binder.onFocusAway('Slack', 7);
  await wait(100);
  await ticks(1);
  binder.onFocusAway('Slack', 7);
  await wait(119);
  expect(relockFn).not.toHaveBeenCalled();
  await wait(1);
  expect([relockFn.mock.calls, unwatchFn.mock.calls]).toEqual([[[7]], [[7]]]);
});

it('tells a name once, and of titles that stay away once a streak', async () => {
  const { ticks, world, binder, onSelfName, onTitleDrift } = aBinder();
  world.result = { ...GOOD, mines: true, self: { app: 'Slack', name: 'Ada' } };
  await ticks(24 * 9);
  expect([onSelfName.mock.calls, onTitleDrift.mock.calls.length]).toEqual([[['Slack', 'Ada']], 1]);
  expect(binder.titleMinerStats()).toMatchObject([
    { key: 'slack', version: '4.2', walks_ok: 9, titled: 0, streak: 9 },
  ]);
});

import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { ONE_MINUTE_MS } from '@workmosaic/shared';
import { afterEach, expect, it, vi } from 'vitest';
import { createWindowTitleReader } from '../sensing/index.ts';
import { Desk } from './engine/testing/desk.ts';
import { IDLE_COLLABORATORS } from './engine/testing/idleCollaborators.ts';
import type { HubCollaborators } from './pipelineHub.ts';

let desk: Desk;
afterEach(() => desk.close());

const aDesk = (collaborators: Partial<HubCollaborators> = {}) => {
  desk = new Desk({ collaborators, settings: { tracking_excluded_sites: ['bank.example.com'] } });
  return desk;
};

it('stands ready without an engine while a pause outlives a restart, and starts one at its end', async () => {
  const driftProbe = { run: vi.fn(async () => {}), runSoon() {}, getLastResults: () => null };
  const { hub } = aDesk({ driftProbe });
  await desk.start({ startGated: true });
  expect(hub.getAssembler()).toBeNull();
  expect(hub.getSpanStore()!.readAll()).toEqual([]);
  desk.focus('Notes');
  await desk.work(5);
  expect(driftProbe.run).not.toHaveBeenCalled();
  await desk.resume();
  await desk.work(2);
  expect(hub.getAssembler()!.liveSpans()).toMatchObject([{ app: 'Notes', active_seconds: 120 }]);
  expect(driftProbe.run).toHaveBeenCalledTimes(1);
  expect(desk.events().map(({ evt }) => evt)).toContain('tracking_resumed');
});

it('reads the last days ahead also in a pause, for whoever asks what may leave', async () => {
  const { folder, clock } = aDesk();
  const visits = Array.from({ length: 400 }, (_, index) => ({
    span_id: `${index}`,
    surface_text: 'x'.repeat(500),
    last_active_at: clock.now() - index,
  }));
  mkdirSync(join(folder, 'logs'));
  writeFileSync(
    join(folder, 'logs', 'task-spans.jsonl'),
    visits.map((visit) => `${JSON.stringify(visit)}\n`).join(''),
  );
  await desk.start({ startGated: true });
  expect(desk.hub.getSpanStore()!.latestSpans()).toHaveLength(400);
});

it.each([
  { visit: 'lay within the pause', from: 11, to: 19, kept: [] },
  { visit: 'began in the pause', from: 15, to: 25, kept: [[20, 25, 150]] },
  {
    visit: 'outlasted the pause',
    from: 4,
    to: 24,
    kept: [
      [4, 10, 180],
      [20, 24, 120],
    ],
  },
  { visit: 'ended before the pause', from: 4, to: 10, kept: [[4, 10, 180]] },
])('records no paused minute of a visit that $visit and is reported after it', async ({ from, to, kept }) => {
  const { hub, clock } = aDesk();
  const startMs = clock.now();
  const instant = (minute: number) => new Date(startMs + minute * ONE_MINUTE_MS).toISOString();
  const minute = (ms: number) => (ms - startMs) / ONE_MINUTE_MS;
  await desk.start();
  await desk.wait(10);
  await desk.pauseFor(10);
  await desk.wait(5);
  hub.onActivityEntry({
    url: 'https://private.example.com/',
    focus_start: instant(from),
    focus_end: instant(to),
    input_active_seconds: (to - from) * 30,
  });
  await desk.wait(6);
  expect(
    desk
      .ledger()
      .map((span) => [minute(span.first_opened_at), minute(span.last_active_at), span.active_seconds]),
  ).toEqual(kept);
  expect(JSON.stringify(desk.events()).includes('private')).toBe(kept.length > 0);
});

it('records what was read before and after a pause or a sign-out, also over a restart', async () => {
  await aDesk().start();
  const { clock } = desk;
  const startMs = clock.now();
  const recorded = () =>
    desk
      .ledger()
      .map(({ first_opened_at, last_active_at }) => [first_opened_at, last_active_at])
      .map((instants) => instants.map((ms) => (ms - startMs) / ONE_MINUTE_MS));
  /** Reported when it ends. */
  const endVisitBegunAt = (minute: number, url = 'https://docs.example.com/') =>
    desk.hub.onActivityEntry({
      url,
      tab_id: minute,
      focus_start: new Date(startMs + minute * ONE_MINUTE_MS).toISOString(),
      focus_end: new Date(clock.now()).toISOString(),
      input_active_seconds: (clock.now() - startMs) / 1000 - minute * 60,
    });
  await desk.wait(10);
  void desk.pause();
  await desk.wait(10);
  endVisitBegunAt(0);
  await desk.resume();
  await desk.wait(5);
  endVisitBegunAt(15);
  await desk.wait(5);
  desk.user = null;
  await desk.wait(10);
  endVisitBegunAt(30, 'https://private.example.com/');
  desk.user = { id: 'ada' };
  await desk.wait(5);
  endVisitBegunAt(35);
  await desk.kill();
  await desk.wait(5);
  endVisitBegunAt(45);
  await desk.wait(10);
  expect(recorded()).toEqual([
    [0, 10],
    [20, 25],
    [40, 45],
    [45, 50],
  ]);
  expect(JSON.stringify(desk.events())).not.toContain('private');
});

it('holds a page’s text back that can be from a pause, until the page is opened again', async () => {
  await aDesk().start();
  const { clock, hub } = desk;
  const read = async (minutes: number, tab_id = 7) => {
    const focus_start = new Date(clock.now()).toISOString();
    await desk.wait(minutes);
    const focus_end = new Date(clock.now()).toISOString();
    const url = `https://mail.example.com/${tab_id}`;
    hub.onActivityEntry({
      url,
      tab_id,
      extract_text: 'Dear',
      focus_start,
      focus_end,
      input_active_seconds: 60,
    });
  };
  await read(2);
  void desk.pause();
  await read(2);
  void desk.resume();
  await read(2);
  await read(2, 8);
  await read(2);
  await read(2, 8);
  await desk.wait(0);
  expect(desk.ledger().map(({ surface_text }) => surface_text)).toEqual(['Dear', null, 'Dear', 'Dear']);
});

it('keeps what was watched before a pause or the next sign-in, and nothing of a time of exclusion', async () => {
  await aDesk().start();
  const { clock } = desk;
  const startMs = clock.now();
  const minute = (instantMs: number) => (instantMs - startMs) / ONE_MINUTE_MS;
  /** Reported when it ends. */
  const watchSince = (from: number) =>
    desk.browse('https://docs.example.com/', 0, {
      focus_start: new Date(startMs + from * ONE_MINUTE_MS).toISOString(),
      media_active_seconds: (minute(clock.now()) - from) * 60,
    });
  await desk.wait(10);
  void desk.pause();
  await desk.wait(5);
  await watchSince(0);
  await desk.kill();
  await desk.wait(5);
  desk.user = { id: 'grace' };
  await desk.wait(10);
  await watchSince(17);
  desk.change({ tracking_excluded_sites: ['docs.example.com'] });
  await desk.wait(10);
  desk.change({ tracking_excluded_sites: [] });
  await desk.wait(10);
  await watchSince(30);
  desk.focus('Notes');
  await desk.work(1);
  expect(
    desk.ledger().map((span) => [span.user_id, minute(span.first_opened_at), minute(span.last_active_at)]),
  ).toEqual([
    ['ada', 0, 10],
    ['ada', 17, 20],
    ['grace', 20, 30],
    ['grace', 40, 50],
  ]);
});

it('gives everybody their part of a page that stays open while people take turns', async () => {
  await aDesk().start();
  const [ada, openedMs] = [desk.user, desk.clock.now()];
  for (const person of [{ id: 'grace' }, ada, null]) {
    await desk.work(10);
    desk.user = person;
    desk.hub.reset();
  }
  desk.hub.onActivityEntry({
    url: 'https://example.com/plan',
    tab_id: 7,
    app: 'Google Chrome',
    title: 'Plan',
    focus_start: new Date(openedMs).toISOString(),
    focus_end: new Date(desk.clock.now()).toISOString(),
    input_active_seconds: 1800,
  });
  await desk.restart();
  expect(
    desk
      .ledger()
      .map((visit) => [visit.user_id, visit.active_seconds])
      .sort(),
  ).toEqual([
    ['ada', 600],
    ['ada', 600],
    ['grace', 600],
  ]);
});

it('records nothing of a page that was open before the first start, and excluded by then', async () => {
  await aDesk().start();
  const focus_start = new Date(desk.clock.now() - 30 * ONE_MINUTE_MS).toISOString();
  for (const page of ['https://bank.example.com/', 'https://docs.example.com/'])
    await desk.browse(page, 1, { focus_start, input_active_seconds: 600 });
  await desk.restart();
  expect(desk.ledger().map((visit) => visit.surface_identity)).toEqual(['https://docs.example.com/']);
});

it('takes a visit that tells no times for one that has just ended, whoever was here before', async () => {
  await aDesk().start();
  desk.user = { id: 'grace' };
  await desk.work(10);
  desk.hub.onActivityEntry({ url: 'https://example.com/plan', tab_id: 7, input_active_seconds: 300 });
  const [visit, ...others] = [...desk.ledger(), ...desk.hub.getAssembler()!.liveSpans()];
  expect([visit.user_id, desk.clock.now() - visit.first_opened_at, others]).toEqual([
    'grace',
    5 * ONE_MINUTE_MS,
    [],
  ]);
});

it.each(['lock-screen', 'suspend'] as const)(
  'counts no film that plays on after a pause while nobody can see it: %s',
  async (event) => {
    const audioPresence = { available: true, isAppAudible: () => true, micHolders: () => [] };
    desk = await Desk.open({ deps: { audioPresence } });
    desk.focus('VLC');
    await desk.work(1);
    void desk.pause();
    await desk.wait(1);
    desk.power(event);
    await desk.wait(5);
    await desk.resume();
    await desk.wait(30);
    await desk.restart();
    expect(desk.ledger().map(({ active_seconds }) => active_seconds)).toEqual([60]);
  },
);

it('gives the next person no title that the window had in the turn before', async () => {
  await aDesk().start();
  desk.focus('Notes', 'Resignation');
  await desk.work(1);
  desk.user = { id: 'grace' };
  desk.hub.reset();
  await desk.work(1);
  expect(desk.hub.getAssembler()!.liveSpans()).toMatchObject([{ user_id: 'grace', surface_title: null }]);
});

it('records no title from a sign-out, also where titles come from memory', async () => {
  let shown = 'Payslip';
  const titles = createWindowTitleReader({
    os: 'darwin',
    axHelper: { getFocusedWindowTitle: async () => ({ ok: true, title: shown }) },
    activeWindowSync: () => null,
    permissionManager: { hasAccessibilityPermission: () => true },
    services: { settingsManager: undefined },
    now: () => desk.clock.now(),
  })!;
  desk = await Desk.open({ deps: { getCurrentWindowTitle: titles, forgetWindowTitles: titles.forget } });
  const ada = desk.user;
  desk.user = null;
  desk.focus('Terminal');
  await desk.wait(0);
  shown = 'Plan';
  await desk.work(5);
  desk.user = ada;
  await desk.work(10);
  const visits = [...desk.ledger(), ...desk.hub.getAssembler()!.liveSpans()];
  expect(new Set(visits.map((visit) => visit.surface_title))).toEqual(new Set(['Plan']));
});

it('records an application from the end of its exclusion on, also when that began in a pause', async () => {
  desk = await Desk.open({ settings: { tracking_excluded_apps: [] } });
  desk.focus('Terminal', 'Payslip');
  void desk.pause();
  await desk.wait(1);
  desk.change({ tracking_excluded_apps: ['Terminal'] });
  await desk.resume();
  await desk.work(5);
  desk.change({ tracking_excluded_apps: [] });
  await desk.work(10);
  expect(desk.hub.getAssembler()!.liveSpans()).toMatchObject([
    { app: 'Terminal', active_seconds: 600, surface_title: null },
  ]);
});

it('leaves no engine behind when a step of the pause fails', async () => {
  const log = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const fail = () => {
    throw new Error('broken');
  };
  const drain = vi.fn();
  const { hub } = aDesk({
    activityRunner: { drain },
    codingBinder: { ...IDLE_COLLABORATORS.codingBinder, flushSessionLedger: fail },
  });
  await desk.start();
  const engine = hub.getAssembler()!;
  vi.spyOn(engine, 'gateFlush').mockRejectedValue(new Error('broken'));
  await desk.pause();
  await desk.pause();
  await desk.wait(0);
  expect(engine.running).toBe(false);
  expect(hub.getAssembler()).toBeNull();
  expect(drain).toHaveBeenCalledExactlyOnceWith('ada');
  expect(log).toHaveBeenCalled();
  expect(desk.events().filter(({ evt }) => /gate/.test(String(evt)))).toMatchObject([
    { evt: 'gate_flush_error', error: 'broken' },
    { evt: 'tracking_gated', reason: 'pause' },
  ]);
});

it('hands typed lines to their recorder, but none of an excluded site, a pause or nobody', async () => {
  const recorded: unknown[] = [];
  const note = (what: string) => (surface: { surface_identity: string }) =>
    recorded.push([what, surface.surface_identity]);
  const noteWebRow = vi.fn();
  const { hub } = aDesk({
    deltaRecorder: {
      recordClick: note('click'),
      recordWebDelta: note('delta'),
      recordConfirm: note('confirm'),
      forgetViews() {},
    },
    senderDrift: { noteWebRow },
  });
  const rows = [
    { kind: 'click' },
    { kind: 'delta', author: 'Ada' },
    { kind: 'scroll' },
    null,
    { kind: 'confirm' },
  ];
  hub.onActivityDelta({ url: '', tab_id: 7, rows });
  await desk.start();
  hub.onActivityDelta({ url: 'https://www.chat.example.com/room#last', rows });
  hub.onActivityDelta({ tab_id: 7, rows: rows.slice(0, 1) });
  hub.onActivityDelta({ url: 'https://bank.example.com/', rows });
  hub.onActivityDelta({ url: 'https://chat.example.com/', rows: 'none' });
  desk.user = null;
  hub.onActivityDelta({ tab_id: 7, rows });
  desk.user = { id: 'ada' };
  await desk.pause();
  hub.onActivityDelta({ tab_id: 7, rows });
  const pausedAt = desk.clock.now();
  await desk.wait(1);
  await desk.resume();
  hub.onActivityDelta({ tab_id: 8, rows: [{ kind: 'delta', ts: pausedAt + 1000 }] });
  const room = 'https://www.chat.example.com/room';
  expect(recorded).toEqual([
    ['click', room],
    ['delta', room],
    ['confirm', room],
    ['click', 'tab:7'],
  ]);
  expect(noteWebRow).toHaveBeenCalledExactlyOnceWith('chat.example.com', true, '2026-03-10');
});

it('loses no visit that is reported while the engine starts, and looks for missed days afterwards', async () => {
  const run = vi.fn();
  const { hub } = aDesk({ doneRunner: { run, client: { resetDailyCounter: () => {} } } });
  const starting = desk.start();
  hub.onActivityEntry({
    url: 'https://docs.example.com/plan',
    tab_id: 7,
    focus_start: new Date(desk.clock.now() - 5 * ONE_MINUTE_MS).toISOString(),
    focus_end: new Date(desk.clock.now()).toISOString(),
    input_active_seconds: 300,
  });
  await starting;
  expect(hub.getAssembler()!.liveSpans()).toMatchObject([{ active_seconds: 300 }]);
  await desk.wait(1);
  expect(run).not.toHaveBeenCalled();
  await desk.wait(1);
  expect(run).toHaveBeenCalledExactlyOnceWith('ada');
  hub.shutdown();
  expect([hub.getSpanStore(), hub.getAssembler(), hub.getLiveBlock(), hub.getDriftProbe()]).toEqual([
    null,
    null,
    null,
    null,
  ]);
});

it('begins the day’s count of calls anew after a pause over midnight', async () => {
  const resetDailyCounter = vi.fn();
  aDesk({ doneRunner: { run() {}, client: { resetDailyCounter } } });
  await desk.start();
  await desk.pauseFor(60);
  expect(resetDailyCounter).not.toHaveBeenCalled();
  await desk.pauseFor(14 * 60);
  expect(resetDailyCounter).toHaveBeenCalledOnce();
});

import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ONE_MINUTE_MS } from '@workmosaic/shared';
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import { type Capture, createCapture } from './capture.ts';
import { FirstSessionTelemetry } from './firstSession.ts';
import type { Gauges } from './gauges.ts';
import { startAnalyticsHeartbeat } from './heartbeat.ts';

const START = Date.parse('2026-03-10T09:00:00Z');

afterEach(() => {
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

describe('an event', () => {
  function service(
    answer: () => Promise<Response>,
    { key = 'phc_Key', userId = 'ada' as string | null } = {},
  ) {
    vi.stubEnv('SUPABASE_URL', 'https://backend.example');
    vi.stubEnv('SUPABASE_ANON_KEY', 'a.b.c');
    vi.stubEnv('PUBLIC_ANALYTICS_HOST', 'https://events.example/');
    vi.stubEnv('PUBLIC_ANALYTICS_KEY', key);
    const fetch = vi.fn((_url: string, _init: { body: string }) => answer());
    vi.stubGlobal('fetch', fetch);
    const identity = { getDeviceId: () => 'desk', getUserId: () => userId };
    return { fetch, ...createCapture({ appVersion: '1.2.3', now: () => START, ...identity }) };
  }
  const taken = async () => new Response('{}');

  it.each([
    ['ada', 'ada'],
    [null, 'desk'],
  ])('of the user %s goes under %s', async (userId, distinct_id) => {
    const { fetch, captureFromMain } = service(taken, { userId });
    expect(await captureFromMain('app_opened', { platform: 'tray' })).toBe(true);
    const [[url, { body }]] = fetch.mock.calls;
    expect([url, JSON.parse(body)]).toEqual([
      'https://events.example/capture/',
      {
        api_key: 'phc_Key',
        event: 'app_opened',
        distinct_id,
        properties: {
          distinct_id,
          platform: 'tray',
          process: 'main',
          device_id: 'desk',
          app_version: '1.2.3',
        },
        timestamp: '2026-03-10T09:00:00.000Z',
      },
    ]);
  });

  it('goes nowhere without a key', async () => {
    const { fetch, captureFromMain } = service(taken, { key: '' });
    expect([await captureFromMain('app_opened'), fetch.mock.calls]).toEqual([false, []]);
  });

  it.each([async () => new Response('', { status: 503 }), () => Promise.reject(new Error('offline'))])(
    'that is not taken answers false',
    async (answer) => expect(await service(answer).captureFromMain('app_opened')).toBe(false),
  );

  it('holds up a quit for 800 ms at most', async () => {
    vi.useFakeTimers();
    const answered = vi.fn();
    void service(() => new Promise(() => {}))
      .captureBeforeQuit('quit_completely_clicked')
      .then(answered);
    await vi.advanceTimersByTimeAsync(800);
    expect(answered).toHaveBeenCalledWith(false);
  });
});

function desk() {
  const userDataDir = mkdtempSync(join(tmpdir(), 'telemetry-'));
  onTestFinished(() => rmSync(userDataDir, { recursive: true }));
  const clock = new JumpingClock(START);
  const captureFromMain = vi.fn<Capture['captureFromMain']>(async () => true);
  const passUntil = (minute: number) => clock.advanceTo(START + minute * ONE_MINUTE_MS);
  return { userDataDir, clock, captureFromMain, passUntil };
}

it('sends the heartbeat again after a failure, and not after a restart', async () => {
  const needs = desk();
  const { clock, captureFromMain, passUntil } = needs;
  const start = () =>
    startAnalyticsHeartbeat({
      ...needs,
      timers: clock,
      today: () => new Date(clock.now()).toISOString().slice(0, 10),
      gauges: () => ({}) as Gauges,
      powerMonitor: { on() {}, removeListener() {} },
    });
  captureFromMain.mockResolvedValueOnce(false);
  const stop = start();
  await passUntil(7 * 60);
  stop();
  start();
  await passUntil(14 * 60);
  expect(captureFromMain).toHaveBeenCalledTimes(2);
  await passUntil(20 * 60);
  expect(captureFromMain).toHaveBeenCalledTimes(3);
});

describe('the first session', () => {
  function firstSession() {
    const needs = desk();
    const onboarding = { at: START };
    const create = () =>
      new FirstSessionTelemetry({ ...needs, completedAt: () => onboarding.at, status: () => ({}) });
    const sent = () =>
      needs.captureFromMain.mock.calls.flatMap(([, properties]) => Object.values(properties ?? {}));
    const marker = () =>
      JSON.parse(readFileSync(join(needs.userDataDir, 'first-session.json'), 'utf8')).checkpoints;
    return { ...needs, onboarding, create, sent, marker };
  }

  it('skips what is long past, tries for ten minutes, and repeats nothing after a restart', async () => {
    const { captureFromMain, create, marker, passUntil, sent } = firstSession();
    await passUntil(20);
    const first = create();
    await passUntil(22);
    first.stopFirstSessionTelemetry();
    create();
    captureFromMain.mockResolvedValue(false);
    await passUntil(100);
    expect(sent()).toEqual([15, ...Array(11).fill(60)]);
    expect(marker()).toEqual({ 5: 'missed', 15: 'sent', 60: 'missed' });
  });

  it('sends a checkpoint once although the answer takes minutes', async () => {
    const { captureFromMain, create, passUntil, sent } = firstSession();
    captureFromMain.mockReturnValue(new Promise(() => {}));
    create();
    await passUntil(10);
    expect(sent()).toEqual([5]);
  });

  it('begins anew with another onboarding, and is over after a day', async () => {
    const { clock, create, onboarding, passUntil, sent } = firstSession();
    const session = create();
    await passUntil(7);
    session.noteMainWindowHidden();
    onboarding.at = clock.now();
    await passUntil(25 * 60);
    session.noteMainWindowHidden();
    expect(sent()).toEqual([5, 7, 5, 15, 60, 240]);
  });
});

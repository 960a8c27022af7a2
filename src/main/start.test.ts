import { readFileSync } from 'node:fs';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { DesktopSettingsManager } from '../settings/desktopSettingsManager.ts';
import { startWorkmosaic } from './start.ts';
import { aComputer, startForTest, startOnFake } from './testing/startOnFake.ts';
import { createBlockerWindow } from './windows/blockerWindow.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each([
  { case: 'another instance runs', options: { isSecondInstance: true } },
  { case: 'an old assistant starts it', options: { argv: ['app', 'C:\\x\\workmosaic-mcp.cjs'] } },
])('ends at once with code 0 when $case', ({ options }) => {
  const { platform, state, channels } = aComputer(options);
  expect(startWorkmosaic(platform)).toBeNull();
  expect([state.exitCode, channels()]).toEqual([0, []]);
});

it('hides on closing and comes back with a second start, not with the agent’s', async () => {
  const { window, emit, windows, state, program } = await startOnFake();
  window.finishLoading();
  const telemetry = { captureFromMain: vi.fn(async () => true), noteMainWindowHidden: vi.fn() };
  program.state.services.telemetry = telemetry as never;
  window.close();
  expect([window.isDestroyed(), window.isVisible(), state.activationPolicy]).toEqual([
    false,
    false,
    'accessory',
  ]);
  emit('secondLaunch', ['app', '--agent']);
  expect(window.isVisible()).toBe(false);
  emit('secondLaunch', ['app']);
  expect([window.isVisible(), window.isFocused(), state.activationPolicy]).toEqual([true, true, 'regular']);
  expect(windows).toHaveLength(1);
  expect(telemetry.captureFromMain.mock.calls).toEqual([]);
  vi.advanceTimersByTime(1500);
  window.close();
  emit('activate', undefined);
  expect(telemetry.captureFromMain.mock.calls).toEqual([['app_opened', { source: 'dock' }]]);
});

it('keeps one window when the person was faster than the start', async () => {
  const fake = aComputer();
  const program = startForTest(fake.platform);
  fake.emit('secondLaunch', ['app']);
  await program.started;
  expect(fake.windows.map((window) => window.isVisible())).toEqual([true]);
});

it('has a page that is opened during the start wait for the stores', async () => {
  const fake = aComputer();
  const program = startForTest(fake.platform);
  await fake.platform.app.whenReady();
  const answer = fake.ask('stats:fetchRange', { from: '2026-03-01', to: '2026-03-02' });
  await program.started;
  expect(await answer).toMatchObject({ error: 'not_authenticated' });
});

it('opens its window while the backend still starts, whose first request waits', async () => {
  const asked = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new Error('fetch failed'));
  let backendIsThere = () => {};
  const fake = aComputer();
  const program = startForTest(fake.platform, {
    startBackend: () => new Promise<void>((resolve) => (backendIsThere = resolve)),
  });
  await program.started;
  expect(fake.windows[0]?.isVisible()).toBe(true);
  const signingIn = fake.ask('auth:signIn', 'ada@example.com', 'secret');
  await vi.advanceTimersByTimeAsync(1000);
  expect(asked).not.toHaveBeenCalled();
  backendIsThere();
  expect(await signingIn).toMatchObject({ success: false });
  expect(asked).toHaveBeenCalledOnce();
});

it.each([
  { os: 'darwin', windows: [], policy: 'accessory' },
  { os: 'linux', windows: [], policy: 'regular' },
  { os: 'win32', windows: [{ isVisible: false, skipsTaskbar: true, loads: 0 }], policy: 'regular' },
] as const)('stays out of sight when the login agent starts it on $os', async ({ os, windows, policy }) => {
  const fake = await startOnFake({ os, argv: ['app', '--agent'] });
  const seen = fake.windows.map(({ skipsTaskbar, loads, isVisible }) => ({
    isVisible: isVisible(),
    skipsTaskbar,
    loads,
  }));
  expect([seen, fake.state.activationPolicy]).toEqual([windows, policy]);
});

it('shows a background window once its page is there, even when that fails to load', async () => {
  const { window, emit } = await startOnFake({
    os: 'win32',
    argv: ['--agent'],
    workArea: { width: 1280, height: 760 },
  });
  emit('secondLaunch', []);
  emit('secondLaunch', []);
  expect([window.isVisible(), window.loads]).toEqual([false, 1]);
  window.failLoading();
  expect([window.isVisible(), window.isMaximized(), window.skipsTaskbar]).toEqual([true, true, false]);
});

it('takes an ordinary quit request for a wish to hide', async () => {
  const { platform, window, state } = await startOnFake();
  platform.app.quit();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([window.isVisible(), state.exitCode]).toEqual([false, null]);
});

it('leaves within ten seconds whatever hangs, with the stores closed last', async () => {
  const { state, mainState } = await startOnFake();
  const order: string[] = [];
  const hangs = (step: string) => () => new Promise(() => order.push(step));
  const does = (step: string) => () => void order.push(step);
  const real = { ...mainState.services };
  onTestFinished(() => void Object.assign(mainState.services, real));
  Object.assign(mainState.services, {
    loginAgent: { reconcile: hangs('agent') },
    teamLoops: { reportQuit: hangs('report'), flush: hangs('flush'), stop: does('teams') },
    appIcons: { flush: does('icons') },
    localServer: { stop: hangs('server') },
    realtimeSubscriber: { stop: hangs('realtime') },
    taskInference: { shutdown: does('engine') },
    taskEventStore: { close: does('timeline') },
    blockStore: { close: does('blocks') },
  });
  (state.menu.at(-1) as { click(): void }).click();
  await vi.advanceTimersByTimeAsync(9_999);
  const release = ['teams', 'server', 'realtime', 'engine', 'timeline', 'blocks'];
  expect(order).toEqual(['agent', 'report', 'icons', 'flush', ...release]);
  expect(state.exitCode).toBeNull();
  await vi.advanceTimersByTimeAsync(1);
  expect(state.exitCode).toBe(0);
});

it.each(['secondLaunch', 'activate'] as const)(
  'comes back, with its window, when it is opened again while it quits (%s)',
  async (opened) => {
    const { state, emit, platform } = await startOnFake({ argv: ['app', '--agent'] });
    const relaunch = vi.spyOn(platform.app, 'relaunch');
    emit('secondLaunch', ['app']);
    (state.menu.at(-1) as { click(): void }).click();
    await vi.advanceTimersByTimeAsync(10);
    emit('secondLaunch', ['app', '--agent']);
    expect(relaunch).not.toHaveBeenCalled();
    for (const argv of [['app'], ['app']]) emit(opened, argv as never);
    await vi.waitFor(() => expect(state.exitCode).toBe(0), 20_000);
    expect(relaunch.mock.calls).toEqual([[{ args: [] }]]);
  },
);

it('closes the stores only when the engine’s last write has landed', async () => {
  const { mainState, program } = await startOnFake();
  const { taskInference, taskEventStore } = mainState.services;
  let land = () => {};
  vi.spyOn(taskInference!.getAssembler()!, 'writesLanded').mockReturnValue(
    new Promise((done) => (land = done)),
  );
  const close = vi.spyOn(taskEventStore!, 'close');
  const stopped = program.stop();
  await vi.advanceTimersByTimeAsync(1000);
  expect(close).not.toHaveBeenCalled();
  land();
  await stopped;
  expect(close).toHaveBeenCalledOnce();
});

it('keeps a setting that was changed right before the end', async () => {
  const { mainState, program } = await startOnFake();
  const { settingsManager } = mainState.services;
  void settingsManager!.update({ read_git_history: true });
  void settingsManager!.update({ tracking_excluded_apps: ['Signal'] });
  await program.stop();
  const stored = JSON.parse(readFileSync(settingsManager!.getSettingsPath(), 'utf8'));
  expect(stored).toMatchObject({ read_git_history: true, tracking_excluded_apps: ['Signal'] });
});

it('leaves for an update at once, whatever it shows', async () => {
  const { state, emit, mainState, platform } = await startOnFake();
  mainState.blockerWindow = createBlockerWindow(platform, { appName: 'Chess' }, null);
  emit('updateDownloaded', { version: '2.0.0' });
  await vi.advanceTimersByTimeAsync(100);
  // The last lines and settings go to a real disk, which no faked clock hurries.
  await vi.waitFor(() => expect(state.exitCode).toBe(0), 20_000);
});

it('goes on as before when an update cannot be installed', async () => {
  const { emit, window, platform, state } = await startOnFake({ os: 'win32' });
  vi.spyOn(platform.updates, 'quitAndInstall').mockImplementation(() =>
    emit('updateFailed', new Error('gone')),
  );
  emit('updateDownloaded', { version: '2.0.0' });
  window.close();
  platform.app.quit();
  await vi.advanceTimersByTimeAsync(10_000);
  expect([window.isDestroyed(), window.isVisible(), state.exitCode]).toEqual([false, false, null]);
});

it('still quits for whoever asked for that when an update cannot be installed meanwhile', async () => {
  const { emit, platform, state, mainState } = await startOnFake({ os: 'win32' });
  vi.spyOn(mainState.services.loginAgent!, 'reconcile').mockReturnValue(new Promise(() => undefined));
  vi.spyOn(platform.updates, 'quitAndInstall').mockImplementation(() =>
    emit('updateFailed', new Error('gone')),
  );
  (state.menu.at(-1) as { click(): void }).click();
  await vi.advanceTimersByTimeAsync(10);
  emit('updateDownloaded', { version: '2.0.0' });
  await vi.waitFor(() => expect(state.exitCode).toBe(0), 20_000);
});

it.each([
  { case: 'ends for the moved copy', answer: 0, move: () => true, exitCode: 0, boxes: [] },
  { case: 'stays when the person says so', answer: 1, move: () => true, exitCode: null, boxes: [] },
  {
    case: 'stays when the system’s question is cancelled',
    answer: 0,
    move: () => false,
    exitCode: null,
    boxes: [],
  },
  {
    case: 'says what to do when it cannot',
    answer: 0,
    move: () => expect.unreachable('Read-only'),
    exitCode: null,
    boxes: ['Could not move Workmosaic'],
  },
])('offers to move to the Applications folder and $case', async ({ answer, move, exitCode, boxes }) => {
  const { platform, state } = aComputer({ packaged: true, inApplicationsFolder: false });
  state.answerDialog = answer;
  platform.app.moveToApplicationsFolder = move;
  await startForTest(platform).started;
  expect([state.exitCode, state.errorBoxes.map(({ title }) => title)]).toEqual([exitCode, boxes]);
});

it('only writes down what must last when Windows asks, and stops when its session ends', async () => {
  const { window, mainState } = await startOnFake({ os: 'win32' });
  const flush = vi.spyOn(mainState.services.appIcons!, 'flush');
  const close = vi.spyOn(mainState.services.taskEventStore!, 'close');
  const soFar = () => [flush.mock.calls.length, close.mock.calls.length, mainState.isQuitting];
  expect(window.request('sessionQueryEnd', { reasons: ['shutdown'] })).toBe(false);
  expect(soFar()).toEqual([1, 0, false]);
  window.emit('sessionEnd', { reasons: ['shutdown'] });
  expect(soFar()).toEqual([2, 1, true]);
});

it('never holds up the computer’s own shut-down', async () => {
  const fake = aComputer();
  startForTest(fake.platform);
  fake.desktop.shutDown();
  await vi.advanceTimersByTimeAsync(600);
  expect(fake.state.exitCode).toBe(0);
});

it('builds nothing more once the person has quit during the start', async () => {
  const { initialize } = DesktopSettingsManager.prototype;
  const { platform, state, windows } = aComputer();
  vi.spyOn(DesktopSettingsManager.prototype, 'initialize').mockImplementationOnce(async function (
    this: DesktopSettingsManager,
  ) {
    await (state.menu.at(-1) as { click(): unknown }).click();
    await initialize.call(this);
  });
  vi.spyOn(globalThis, 'fetch').mockRejectedValue(new Error('fetch failed'));
  const program = startForTest(platform);
  await program.started;
  await vi.advanceTimersByTimeAsync(500);
  expect([windows, program.state.services.taskEventStore, state.exitCode]).toEqual([[], undefined, 0]);
});

it('runs on without its services when one cannot be built', async () => {
  vi.spyOn(DesktopSettingsManager.prototype, 'initialize').mockRejectedValue(new Error('No folder'));
  const { windows, state, ask, emit, platform } = await startOnFake();
  const log = readFileSync(`${platform.app.paths.userData}/blocking.log`, 'utf8');
  expect(log).toContain('Backend initialization failed at settings manager: No folder');
  expect(await ask('updater:checkForUpdates')).toEqual({ success: false, error: 'Updater not available' });
  expect([state.menu.length, windows.length]).toEqual([5, 0]);
  emit('activate', undefined);
  expect(windows[0]?.isVisible()).toBe(true);
});

import { ONE_MINUTE_MS, type Settings } from '@workmosaic/shared';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { Verdict } from '../bridge/channels/blocking.ts';
import { testManager } from '../settings/testing/testManager.ts';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import { DistractionClassifier } from './distractionClassifier.ts';

const DISTRACT = { label: 'distract', confidence: 0.6, reason: 'A game' };

function aClassifier(given: Partial<Settings> = {}) {
  const clock = new JumpingClock(Date.parse('2026-03-10T09:00:00Z'));
  const { manager, folder } = testManager({ now: clock.now, timers: clock });
  const { settings } = manager;
  Object.assign(settings, { onboarding_completed: true, ai_classification_level: 'app_name_title' }, given);

  const backend = vi.fn(async (_question: unknown) => Response.json(DISTRACT));
  vi.stubGlobal('fetch', (_url: string, { body }: { body: string }) => backend(JSON.parse(body)));
  onTestFinished(() => void vi.unstubAllGlobals());
  const authManager = {
    addAuthCallback: () => undefined,
    ensureValidToken: vi.fn(async () => true),
    user: { id: 'ada' },
    getSession: (): object => ({ access_token: 'token', user: authManager.user }),
    refreshOnDemand: vi.fn(async () => true),
  };

  const classifier = new DistractionClassifier({
    settingsManager: manager,
    authManager,
    clock,
    userDataDir: folder,
  });
  const verdicts: Verdict[] = [];
  const front = { appName: 'Code', pid: 7 };
  /** What the system and the person allow of titles. */
  const titles = { canRead: true, mayRead: true };
  const getWindowTitle = vi.fn(() => ` In ${front.appName} `);
  classifier.setResultCallback((verdict) => verdicts.push(verdict));
  classifier.setNativeReaders({ getFrontmostAppInfo: () => front, getWindowTitle });
  classifier.setNativeReaders({ canReadTitles: () => titles.canRead, mayReadTitle: () => titles.mayRead });
  const focus = (appName: string) => {
    front.appName = appName;
    return classifier.handleFocusChange(appName, clock.now(), front.pid);
  };
  const pass = (ms: number) => clock.advanceTo(clock.now() + ms);
  const stayIn = (appName: string) => focus(appName).then(() => pass(5000));
  return {
    ...{ classifier, manager, settings, authManager, backend, verdicts, front, titles, getWindowTitle },
    ...{ focus, pass, stayIn },
  };
}

type Test = ReturnType<typeof aClassifier>;

it('asks nothing under the account of somebody who signed in during the wait for a token', async () => {
  const { authManager, backend, stayIn } = aClassifier();
  authManager.ensureValidToken.mockImplementation(async () => {
    authManager.user = { id: 'grace' };
    return true;
  });
  await stayIn('Steam');
  expect([authManager.user.id, backend.mock.calls]).toEqual(['grace', []]);
});

it('answers from the static list at once, whatever else stands in it', async () => {
  const { focus, backend, classifier } = aClassifier({
    static_block_list: ['', ' ', null, 7, 'CHESS'] as string[],
  });
  const block = { label: 'distract', classification_type: 'static_block', processId: 7 };
  expect(await focus('Code')).toBeNull();
  expect(await focus('Battle Chess')).toMatchObject(block);
  expect(await classifier.recheckCurrentApp()).toMatchObject(block);
  expect(backend).not.toHaveBeenCalled();
});

it.each<[string, (test: Test) => unknown]>([
  ['level off', ({ settings }) => Object.assign(settings, { ai_classification_level: 'off' })],
  ['titles that the system hides', ({ titles }) => Object.assign(titles, { canRead: false })],
])('holds the static list at %s, and asks nothing', async (_, happen) => {
  const test = aClassifier({ static_block_list: ['chess'] });
  happen(test);
  for (const name of ['Chess', 'Chessmaster', 'Chess', 'Chessmaster']) await test.stayIn(name);
  expect(test.verdicts.map(({ appName }) => appName)).toEqual(['Chess', 'Chess']);
  expect(test.backend).not.toHaveBeenCalled();
});

it('leaves an allowed application alone, listed or not, also when a break ends', async () => {
  const { classifier, focus, verdicts } = aClassifier({
    static_block_list: ['Google Chrome', 'explorer', 'Notes'],
    no_scan_list: ['chrome', 'explorer', 'notes'].map((app) => ({ app, label: app, isDefault: false })),
  });
  for (const name of ['Google Chrome', 'explorer', 'Notes']) {
    await focus(name);
    await classifier.recheckCurrentApp();
  }
  expect(verdicts).toEqual([]);
});

it.each(['Workmosaic', 'Unknown', ' ', 'loginwindow', 'SecurityAgent', 'coreautha', 'LockApp'])(
  'never judges "%s"',
  async (name) => {
    const { stayIn, verdicts } = aClassifier({ static_block_list: [name] });
    await stayIn(name);
    expect(verdicts).toEqual([]);
  },
);

const pauses: [string, (test: Test) => unknown][] = [
  ['onboarding starts over', ({ settings }) => Object.assign(settings, { onboarding_completed: false })],
  [
    'the schedule ends',
    ({ settings }) => Object.assign(settings, { schedule: { startTime: 0, endTime: 0, days: [] } }),
  ],
  ['a break begins', ({ manager }) => manager.startBreak(5)],
  ['it is allowed once', ({ classifier }) => classifier.allowAppJustThisOnce('chess')],
];
const changesOfMind: typeof pauses = [
  ...pauses,
  ['the level is turned off', ({ settings }) => Object.assign(settings, { ai_classification_level: 'off' })],
  [
    'it is allowed for good',
    ({ settings }) => settings.no_scan_list.push({ app: 'chess', label: '', isDefault: false }),
  ],
  ['the person has left it', ({ front }) => Object.assign(front, { appName: 'Code' })],
];

it.each(pauses)('leaves even a listed application alone when %s', async (_, happen) => {
  const test = aClassifier({ static_block_list: ['chess'] });
  await happen(test);
  expect(await test.focus('Chess')).toBeNull();
});

it.each(changesOfMind)('asks nothing when, during the wait, %s', async (_, happen) => {
  const test = aClassifier();
  await test.focus('Chess');
  await happen(test);
  await test.pass(5000);
  expect([test.backend.mock.calls, test.verdicts]).toEqual([[], []]);
});

it.each(changesOfMind)('drops the answer when, while the question is out, %s', async (_, happen) => {
  const test = aClassifier();
  test.backend.mockImplementation(async () => {
    await happen(test);
    return Response.json(DISTRACT);
  });
  await test.stayIn('Chess');
  expect([test.backend.mock.calls.length, test.verdicts]).toEqual([1, []]);
});

it.each(['allowAppJustThisOnce', 'giveTimeToClose'] as const)(
  'leaves alone until the focus reaches another application: %s',
  async (how) => {
    const { classifier, focus } = aClassifier({ static_block_list: ['chess'] });
    classifier[how]('Chess');
    const labels = [];
    for (const name of ['Workmosaic', 'loginwindow', 'UserNotificationCenter', 'Chess', 'Code', 'Chess'])
      labels.push((await focus(name))?.label);
    expect(labels).toEqual([...Array(5).fill(undefined), 'distract']);
  },
);

it('gives an application five minutes to close, and none once it is opened again', async () => {
  const { classifier, focus, pass, verdicts } = aClassifier({ static_block_list: ['chess'] });
  classifier.giveTimeToClose('Chess');
  // Blocking leaves browsers alone.
  for (const name of ['Chess', 'Safari', 'Chess']) await focus(name);
  expect(verdicts).toHaveLength(1);
  classifier.giveTimeToClose('Chess');
  await pass(5 * ONE_MINUTE_MS - 1);
  expect(verdicts).toHaveLength(1);
  await pass(1);
  expect(verdicts).toHaveLength(2);
});

it('holds an answer for the title that it was asked about', async () => {
  const { stayIn, getWindowTitle, backend, verdicts } = aClassifier();
  backend.mockImplementation(async (question) => {
    const isGame = (question as { windowTitle: string }).windowTitle === 'Football scores.pdf';
    return Response.json({ ...DISTRACT, label: isGame ? 'distract' : 'focus' });
  });
  for (const title of ['Football scores.pdf', 'Contract.pdf', 'Football scores.pdf']) {
    getWindowTitle.mockReturnValue(title);
    await stayIn('Preview');
  }
  expect(verdicts.map(({ label }) => label)).toEqual(['distract', 'focus', 'distract']);
  expect(backend).toHaveBeenCalledTimes(2);
});

it('gives a document no answer that comes late and is about an earlier one', async () => {
  const { stayIn, focus, pass, getWindowTitle, backend, verdicts } = aClassifier();
  getWindowTitle.mockReturnValue('Football scores.pdf');
  backend.mockImplementationOnce(async () => {
    await focus('Code');
    getWindowTitle.mockReturnValue('Contract.pdf');
    backend.mockImplementation(async () => Response.json({ ...DISTRACT, label: 'focus' }));
    await focus('Preview');
    return Response.json(DISTRACT);
  });
  await stayIn('Preview');
  await pass(5000);
  expect(verdicts.map(({ label }) => label)).toEqual(['focus']);
});

it('waits for the Start menu to go before it judges what lies below', async () => {
  const { classifier, focus, pass, front, backend, verdicts } = aClassifier();
  await focus('Chess');
  front.appName = 'StartMenuExperienceHost';
  await pass(5000);
  expect(backend).not.toHaveBeenCalled();
  front.appName = 'Chess';
  await pass(5000);
  expect(verdicts).toMatchObject([{ appName: 'Chess', processId: 7 }]);

  // A break ends, and the person dismisses the notice of it.
  front.appName = 'ShellExperienceHost';
  await classifier.recheckCurrentApp();
  front.appName = 'Chess';
  await pass(5000);
  expect(verdicts).toHaveLength(2);
});

it('gives a new application five seconds, and keeps requests three apart', async () => {
  const { focus, pass, backend } = aClassifier({ subjective_block_list: ['Games'] });
  await focus('Go');
  await focus('Chess');
  await pass(4999);
  expect(backend).not.toHaveBeenCalled();
  await pass(1001);
  expect(backend.mock.calls).toEqual([
    [{ appName: 'Chess', windowTitle: 'In Chess', subjectiveBlockList: ['Games'] }],
  ]);
  await focus('Go');
  await pass(2099);
  expect(backend).toHaveBeenCalledTimes(1);
  await pass(1);
  expect(backend).toHaveBeenCalledTimes(2);
});

it('sends no title at the level of names, nor that of another window', async () => {
  const { stayIn, focus, pass, front, settings, backend } = aClassifier({
    ai_classification_level: 'app_name',
  });
  await stayIn('Chess');
  settings.ai_classification_level = 'app_name_title';
  await focus('Go');
  front.appName = 'Unknown';
  await pass(5000);
  expect(backend.mock.calls.flat()).toEqual(['Chess', 'Go'].map((appName) => ({ appName, windowTitle: '' })));
});

it('judges by the name alone what hangs and tells no title', async () => {
  const { classifier, focus, pass, backend } = aClassifier();
  classifier.setNativeReaders({ getWindowTitle: () => new Promise(() => undefined) });
  void focus('Chess');
  await pass(15_000);
  expect(backend.mock.calls).toEqual([[{ appName: 'Chess', windowTitle: '' }]]);
});

it('judges by the name alone while the person keeps titles to themselves', async () => {
  const { focus, pass, stayIn, titles, getWindowTitle, backend, verdicts, authManager } = aClassifier();
  const byTitle = { ...DISTRACT, reason: 'A private title' };
  backend.mockImplementation(async (question) =>
    Response.json((question as { windowTitle: string }).windowTitle ? byTitle : DISTRACT),
  );
  await stayIn('Chess');
  titles.mayRead = false;
  getWindowTitle.mockClear();
  await stayIn('Chess');
  await stayIn('Go');
  expect(getWindowTitle).not.toHaveBeenCalled();

  titles.mayRead = true;
  authManager.ensureValidToken.mockImplementationOnce(async () => {
    titles.mayRead = false;
    return true;
  });
  await stayIn('Solitaire');

  titles.mayRead = true;
  await focus('Reversi');
  getWindowTitle.mockImplementationOnce(() => {
    titles.mayRead = false;
    return 'Read too late';
  });
  await pass(5000);
  expect(backend.mock.calls.flat()).toEqual([
    { appName: 'Chess', windowTitle: 'In Chess' },
    ...['Chess', 'Go', 'Solitaire', 'Reversi'].map((appName) => ({ appName, windowTitle: '' })),
  ]);
  expect(verdicts.map(({ reason }) => reason)).toEqual([byTitle.reason, ...Array(4).fill(DISTRACT.reason)]);
});

it.each([
  [0.6, 10],
  [0.9, 30],
])(
  'repeats a verdict of confidence %d for %d minutes, then goes by the title',
  async (confidence, minutes) => {
    const { stayIn, focus, pass, backend } = aClassifier();
    backend.mockImplementation(async () => Response.json({ ...DISTRACT, confidence }));
    await stayIn('Chess');
    await pass(minutes * ONE_MINUTE_MS);
    expect(await focus('Chess')).toEqual({
      ...DISTRACT,
      confidence,
      appName: 'Chess',
      processId: 7,
      timestamp: expect.any(Number),
    });
    await pass(1);
    expect(await focus('Chess')).toMatchObject({ label: 'distract', from_cache: true });
    await pass(120 * ONE_MINUTE_MS);
    await focus('Chess');
    expect(backend).toHaveBeenCalledTimes(2);
  },
);

it('forgets what was judged by other rules, and keeps at most 200 titles', async () => {
  const { stayIn, settings, classifier } = aClassifier({ ai_cache_duration_minutes: 60 });
  for (let app = 0; app <= 200; app++) await stayIn(`Game ${app}`);
  expect(classifier.cacheStatus).toEqual({ textClassifications: 101, permanentClassifications: 201 });
  settings.subjective_block_list = ['Chat'];
  await stayIn('Game 0');
  expect(classifier.cacheStatus).toEqual({ textClassifications: 1, permanentClassifications: 1 });
});

it.each<[string, () => Response]>([
  ['is away', () => Response.error()],
  ['fails', () => Response.json(DISTRACT, { status: 500 })],
  ['answers a page', () => new Response('<html>')],
  ['answers null', () => Response.json(null)],
  ['gives no confidence', () => Response.json({ label: 'distract' })],
  ['gives an unknown label', () => Response.json({ ...DISTRACT, label: 'block' })],
  ['guesses', () => Response.json({ ...DISTRACT, confidence: 0.2 })],
])('blocks nothing when the backend %s', async (_, answer) => {
  const { stayIn, backend, verdicts } = aClassifier();
  backend.mockImplementation(async () => answer());
  await stayIn('Chess');
  await stayIn('Chess');
  expect(verdicts).toMatchObject(Array(2).fill({ label: 'focus', classification_type: 'text_fallback' }));
});

it.each(['backend', 'account'])(
  'asks again while an application stays, where the %s was away',
  async (away) => {
    const { stayIn, pass, backend, authManager, verdicts } = aClassifier();
    if (away === 'backend') backend.mockResolvedValueOnce(Response.error());
    else authManager.ensureValidToken.mockResolvedValueOnce(false);
    await stayIn('Chess');
    await pass(5 * ONE_MINUTE_MS);
    expect(verdicts.map(({ label }) => label)).toEqual(['focus', 'distract']);
  },
);

it('refreshes a refused token, and asks nothing while nobody is signed in', async () => {
  const { stayIn, backend, verdicts, authManager } = aClassifier();
  backend.mockResolvedValue(Response.json({}, { status: 401 }));
  await stayIn('Chess');
  authManager.ensureValidToken.mockResolvedValue(false);
  await stayIn('Go');
  expect([authManager.refreshOnDemand.mock.calls.length, backend.mock.calls.length]).toEqual([1, 1]);
  expect(verdicts.at(-1)).toMatchObject({ label: 'focus', confidence: 0 });
});

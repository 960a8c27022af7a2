import { expect, it, vi } from 'vitest';
import { ScriptedExtension } from '../src/localServer/testing/scriptedExtension.ts';
import { aPerson } from './mainWindowPerson.ts';
import { anOpenProgram } from './openProgram.ts';

const PHRASE = 'I really do mean this';
const eventually = <Result>(check: () => Result) => vi.waitFor(check, { timeout: 60_000, interval: 50 });

it.each(['darwin', 'win32'] as const)('holds back what distracts on %s', { timeout: 600_000 }, async (os) => {
  const { workbench, program, desktop, person, live } = await anOpenProgram(os);
  const { press, see, enter } = person;
  const [mainWindow] = workbench.windows;
  const ask = (channel: string, ...args: unknown[]) =>
    mainWindow.evaluate(`desktopAPI.invoke(...${JSON.stringify([channel, ...args])})`);
  const settings = () => program.state.services.settingsManager!.settings;
  const isSet = (wanted: object) => eventually(() => expect(settings()).toMatchObject(wanted));
  const blockerWindow = () => workbench.windows.find(({ role }) => role === 'blocker');
  const lastNotice = () => workbench.desk.notices.toSorted((a, b) => a.id - b.id).at(-1)!;

  /** Comes from work, and stays long enough to be judged. */
  async function open(name: string) {
    desktop.bringToFront({ name: 'Code' });
    await live(0.2);
    desktop.bringToFront({ name });
    await live(0.2);
  }
  async function leaveBlocker(leave: (atBlocker: ReturnType<typeof aPerson>) => Promise<unknown>) {
    await eventually(() => expect(blockerWindow()?.isVisible()).toBe(true));
    const atBlocker = aPerson(blockerWindow()!);
    await atBlocker.see('Distraction Detected', 'Steam falls under your rule “Games”.');
    await leave(atBlocker);
    await eventually(() => expect(blockerWindow()).toBeUndefined());
    await live(0);
  }
  const choose = (option: string) => async (atBlocker: ReturnType<typeof aPerson>) => {
    await atBlocker.press('Disable Block');
    await atBlocker.press(option);
  };

  await see('Your working day');
  await ask('auth:signUp', 'ada@example.com', 'correct horse battery');
  await live(0.1);
  await ask('settings:markOnboardingCompleted', {});
  await ask('productTour:markSeen');
  await ask('settings:update', { daily_quota: 2, notifications_permission_confirmed: true });
  mainWindow.reload();

  // The lists, and an application that is ended on sight.
  await press('Blocks');
  await press('Application');
  await enter('Chess');
  await person.type('Content to block', 'Games');
  await press('Add');
  await see('5 / 500');
  for (const name of ['Chess', 'Chessmaster']) await open(name);
  expect([...desktop.applications.keys()].filter((name) => name.startsWith('Chess'))).toEqual([
    'Chessmaster',
  ]);
  expect(lastNotice()).toMatchObject({ title: 'Not opened', body: 'Chess is in your blocklist!' });
  await press('Block Settings');
  await press('Names');
  await person.type('New unlock phrase', PHRASE);
  await press('Add');
  await isSet({ ai_classification_level: 'app_name', unlock_phrases: expect.arrayContaining([PHRASE]) });
  // So few phrases are no choice, and go when lists are read from the account: that has to be over by then.
  await live(1);
  await ask('settings:update', { unlock_phrases: [PHRASE] });
  await live(1);
  for (const name of ['Steam Deck Notes', 'Team']) desktop.place({ name });

  // Each way out of the blocker.
  await open('Steam');
  await leaveBlocker((atBlocker) => atBlocker.press('Close Steam'));
  expect([...desktop.applications.keys()].filter((name) => /team/i.test(name))).toEqual([
    'Steam Deck Notes',
    'Team',
  ]);

  await open('Steam');
  await leaveBlocker(choose('Just this site'));
  await live(1);
  expect([blockerWindow(), settings().blocks_left]).toEqual([undefined, 1]);

  await open('Steam');
  await leaveBlocker(choose('2 min'));
  await see('Break ');
  await open('Steam');
  expect([blockerWindow(), settings().blocks_left]).toEqual([undefined, 0]);
  await live(2);
  expect(lastNotice().title).toBe('Your 2m break is over!');
  await leaveBlocker(async (atBlocker) => {
    await atBlocker.see('Daily limit reached (2/2 blocks)');
    await atBlocker.press('Disable Block');
    await atBlocker.type('Type this phrase to unlock:', PHRASE.toUpperCase());
    await atBlocker.press('15 min');
  });
  await press('End break');
  await leaveBlocker((atBlocker) => atBlocker.press('Close Steam'));

  // A block in the browser joins the six of this computer.
  await press('Statistics');
  await see('6 blocks\n2 unblocks', 'Chess');
  const extension = await ScriptedExtension.connect({ ports: [program.state.services.localServer!.port!] });
  await extension.block('https://videos.example.com/cats');
  await see('7 blocks\n2 unblocks', 'videos.example.com');
  await extension.disconnect();

  // Lockdown asks for the phrase before the schedule changes and before it is left.
  await press('Block Settings');
  await press('Lockdown');
  await see('you must type a phrase to override');
  const today = new Date().toLocaleDateString('en-US', { weekday: 'short' });
  await press(today);
  await see('Edit Schedule');
  await enter(PHRASE);
  await eventually(() => expect(settings().schedule?.days).toHaveLength(6));
  await open('Chess');
  expect(desktop.applications.has('Chess')).toBe(true);
  desktop.quit('Chess');
  await press('Toggle schedule');
  await press('Friendly');
  await see('Switch to Friendly?');
  await enter(PHRASE);
  await isSet({ schedule_enabled: false, blocker_mode: 'friendly', lockdown_enabled: false });

  await open('Steam');
  expect([blockerWindow(), lastNotice().title]).toEqual([undefined, 'Distraction Detected: Steam']);
  workbench.desk.clickNotice(lastNotice().id);
  await aPerson(blockerWindow()!).see('Distraction Detected');

  // The blocker refuses every close, but it holds no complete quit up.
  const exit = vi.spyOn(workbench.platform.app, 'exit').mockImplementation(() => undefined);
  await ask('app:quitAndVoidStreak');
  await eventually(() => expect(exit).toHaveBeenCalledWith(0));
});

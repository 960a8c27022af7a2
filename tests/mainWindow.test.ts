import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { startBackend } from '../backend/server.ts';
import { Network } from '../days/player/network.ts';
import { removeFolder } from '../scripts/tools/removeFolder.ts';
import { zoneAt } from '../scripts/tools/zoneAt.ts';
import { startWorkmosaic } from '../src/main/start.ts';
import { startTestWorkbench } from '../src/platform/workbench/testing/startTestWorkbench.ts';
import { JumpingClock } from '../src/utils/testing/jumpingClock.ts';
import { buildTestPages } from './mainWindowPages.ts';
import { aPerson } from './mainWindowPerson.ts';

/** The program as people see it: in a browser's window, with a desktop on which somebody works. */
async function anOpenProgram() {
  const folder = mkdtempSync(join(tmpdir(), 'main-window-'));
  onTestFinished(() => removeFolder(folder));
  // The whole day of the test is the browser's today.
  const zone = zoneAt(12);
  vi.stubEnv('TZ', zone);
  let now = Date.now;
  const backend = await startBackend({ port: 0, dataFolder: join(folder, 'backend'), now: () => now() });
  onTestFinished(() => backend.stop());
  const clock = new JumpingClock(now(), new Network(backend).isBusy);
  now = clock.now;

  const { workbench, stop } = await startTestWorkbench({ pagesFolder: await buildTestPages(), clock });
  onTestFinished(stop);
  workbench.desktop.setTimeZone(zone);
  const program = startWorkmosaic(workbench.platform, { clock, extensionPorts: [0] })!;
  onTestFinished(() => program.stop());
  await program.started;
  return {
    desktop: workbench.desktop,
    person: aPerson(workbench.windows[0]),
    /** Lets time pass around the program; the page lives in the browser's own time. */
    live: (minutes: number) => clock.advanceTo(clock.now() + minutes * 60_000),
  };
}

it('accompanies a person from the first start through a day of work', { timeout: 600_000 }, async () => {
  const { desktop, person, live } = await anOpenProgram();
  const { press, see, type, enter, seeTheme } = person;

  await see('Your working day, as a timeline');
  await press('Begin setup (2 min)');
  await press('Continue');
  await press("Don't have an account? Sign up");
  await type('Email', 'ada@example.com');
  await type('Password', 'correct horse battery');
  await press('Sign Up');
  await see('Welcome back, ada.');
  await press('Next');
  await press('Done');

  // Today's work appears and grows.
  desktop.bringToFront({ name: 'Code', title: 'login.ts — webapp' });
  await live(25);
  desktop.bringToFront({ name: 'Slack', title: 'general' });
  await live(2);
  await see('webapp', 'Code\n25m');
  await live(18);
  desktop.setAtKeyboard(false);
  await live(30);
  await see('Slack messages', 'Slack\n21m');

  // A new name shows everywhere.
  await press('webapp');
  await press('Rename this task');
  await enter('Sign-in page');
  await see('Sign-in page', 'Made of');
  await vi.waitFor(async () => expect(await person.text()).not.toMatch(/^webapp$/m), { timeout: 30_000 });
  await press('Close');
  await see('Sign-in page', 'Work hours');
  await press('Timeline');
  await see('Sign-in page', 'How you use your time');
  expect(await person.text()).not.toMatch(/^webapp$/m);

  await press('Day');
  await see('Top apps & websites');
  await press('Previous');
  await see('No activity recorded');
  // Yesterday may belong to another week.
  await press('Next');
  await press('Tasks');
  await see("Each day's finished work shows up here once the day is over.");

  await press('Pause');
  await press('15 minutes');
  await see('Paused until');
  await press('Resume');
  await press('Settings');
  await seeTheme('dark');
  await press('Light');
  await seeTheme('light');
  await press('Close');

  await press('Bug Report');
  await type('Message', 'The tray icon is upside down');
  await press('Send');
  await see('Sent. Reference: ');
  await press('Close help');

  await press('Settings');
  await press('Sign out');
  await see('Sign in to continue');
  await press('Close');
  await press('Home');
  await see('Nothing tracked yet today.');
});

import { expect, it, vi } from 'vitest';
import { anOpenProgram } from './openProgram.ts';

it('accompanies a person from the first start through a day of work', { timeout: 600_000 }, async () => {
  const { desktop, person, live, window } = await anOpenProgram();
  const { press, see, type, enter, seeTheme } = person;

  await see('Your working day, as a timeline');
  await press('Begin setup (2 min)');
  await see('Private by default');
  await press('Continue');
  await see('track your time');
  await press('Continue');
  await press('Continue without website tracking');
  await see('Give Workmosaic Context');
  await press('Skip for now');
  await see('Block Distractions');
  await press('Skip for now');
  await press('Continue with Email');
  await type('Email', 'ada@example.com');
  await type('Password', 'correct horse battery');
  await press('Sign Up');
  await press('Finish setup');
  await see('Welcome back, ada.');
  await press('Next');
  await see('2 of 3');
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
  await press('Rename this stretch');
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
  await press('Personalization');
  await press('Light');
  await seeTheme('light');
  await press('Close settings');

  // Back from a browser without the extension.
  desktop.setAtKeyboard(true);
  desktop.bringToFront({ name: 'Firefox', title: 'News' });
  await live(11);
  window.focus();
  await see("Workmosaic can't see your Firefox browsing");
  await press('Dismiss');

  await press('Bug Report');
  await type('Message', 'The tray icon is upside down');
  await press('Send');
  await see('Sent. Reference: ');
  await press('Close help');

  await press('Settings');
  await press('Account');
  await press('Sign out');
  await see('Sign in to continue');
  await press('Close');
  await press('Home');
  await see('Nothing tracked yet today.');
});

import { mkdirSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { gunzipSync } from 'node:zlib';
import { expect, it, onTestFinished, vi } from 'vitest';
import { ScriptedExtension } from '../src/localServer/testing/scriptedExtension.ts';
import { anOpenProgram, type OpenProgram } from './openProgram.ts';

const PATIENCE = { timeout: 60_000, interval: 50 };
const EMAIL = 'ada@example.com';
const CONTEXT = 'User designs analytical engines';

const postForm = (url: string, fields: Record<string, string>) =>
  fetch(url, { method: 'POST', body: new URLSearchParams(fields) });

async function typePassword({ person }: OpenProgram) {
  await person.press('Continue with Email');
  await person.type('Email', EMAIL);
  await person.type('Password', 'correct horse battery');
  await person.press('Sign Up');
}

const WAYS_TO_SIGN_IN = {
  password: typePassword,
  async code(program: OpenProgram) {
    const { person, backend } = program;
    await postForm(`${backend.url}/sessions/confirmation`, { on: '1' });
    await typePassword(program);
    await person.see(`we just sent to ${EMAIL}`);
    const mails = await fetch(`${backend.url}/mails`, { headers: { accept: 'application/json' } });
    const [{ text }] = await mails.json();
    await person.enter(/\d{8}/.exec(text)![0]);
  },
  async google({ person, desk, backend }: OpenProgram) {
    await person.press('Continue with Google');
    await person.see('Finish sign-in in your browser');
    const page = await vi.waitFor(
      () => new URL(desk.outside.find(({ text }) => text.includes('/authorize'))!.text),
      PATIENCE,
    );
    const flow = Object.fromEntries(page.searchParams);
    await postForm(`${backend.url}/auth/v1/authorize`, { ...flow, email: EMAIL, name: 'Ada Lovelace' });
  },
};

async function passPermissions({ person, desktop, window }: OpenProgram) {
  const { press, see } = person;
  await press('Send you notifications OptionalNudges you when you drift off task');
  if (desktop.os !== 'darwin') return see('Your day, by what you worked on').then(() => press('Continue'));
  await see('as long as titles', 'Without Accessibility');
  await press('Continue');
  await press('Continue anyway');
  await see('Connect your');
  await press('Back');
  await see('Without Accessibility');
  desktop.grant('accessibility', true);
  desktop.bringToFront({ name: 'System Settings' });
  window.focus();
  await see('Your day, by what you worked on');
  await press('Continue');
}

async function passExtension({ person, program }: OpenProgram) {
  await person.see('Waiting for extensions to connect...');
  const extension = await ScriptedExtension.connect({
    ports: [program.state.services.localServer!.port!],
    browser: 'Firefox',
  });
  onTestFinished(() => extension.disconnect());
  await person.see('1/2 connected, install in remaining browsers');
  await person.press('Continue');
  await person.press('Continue anyway');
}

/** The maker's analytics, which ask for more than they may have. Gives all that is recorded of the page. */
async function startAnalytics(): Promise<string[]> {
  const recorded: string[] = [];
  const unpack = (packed: Buffer): string =>
    JSON.stringify(JSON.parse(gunzipSync(packed).toString()), (_, value) =>
      String(value).startsWith('\x1f\x8b') ? unpack(Buffer.from(value, 'latin1')) : value,
    );
  const server = createServer(async (request, response) => {
    const body = Buffer.concat(await request.toArray());
    if (request.url!.startsWith('/s/') && body.length > 0) recorded.push(unpack(body));
    response.setHeader('Access-Control-Allow-Origin', '*');
    const sessionRecording = { endpoint: '/s/', masking: { maskAllInputs: false } };
    response.end(JSON.stringify({ sessionRecording, supportedCompression: ['gzip-js'] }));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  vi.stubEnv('PUBLIC_ANALYTICS_KEY', 'phc_Key');
  vi.stubEnv('PUBLIC_ANALYTICS_HOST', `http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    server.closeAllConnections();
    server.close();
  });
  return recorded;
}

/** Analytics leave out browsers that a test drives. */
async function looksLikeAPersons({ window, person }: OpenProgram) {
  await person.see('Begin setup');
  const source = `Object.defineProperties(Navigator.prototype, {
    webdriver: { value: false }, userAgent: { value: 'A browser' }, userAgentData: { value: undefined } })`;
  await window.command('Page.addScriptToEvaluateOnNewDocument', { source });
  await window.command('Page.reload');
  const isAnother = async () => expect(await window.evaluate('navigator.userAgent')).toBe('A browser');
  await vi.waitFor(isAnother, PATIENCE);
}

const ask = ({ window }: Pick<OpenProgram, 'window'>, call: string) => window.evaluate(`desktopAPI.${call}`);

// The third way, with a password alone, begins the day in `mainWindow.test.ts`.
it.each<['darwin' | 'win32', keyof typeof WAYS_TO_SIGN_IN]>([
  ['darwin', 'google'],
  ['win32', 'code'],
])('leads a new person on %s to Home, signing in by %s', { timeout: 600_000 }, async (os, way) => {
  const recorded = await startAnalytics();
  const program = await anOpenProgram(os);
  const { press, see, type, enter } = program.person;
  await looksLikeAPersons(program);
  program.desktop.grant('accessibility', false);
  program.desktop.place({ name: os === 'win32' ? 'firefox' : 'Firefox' });

  await press('Begin setup (2 min)');
  await see('Private by default');
  await press('Continue');
  await passPermissions(program);
  await passExtension(program);
  await type('What do you work on?', CONTEXT);
  await press('Continue');
  await press('Website');
  await enter('https://www.news.example.com/today');
  await press('Categories');
  await press('Tech news');
  await press('Back');
  await see('Give Workmosaic Context');
  await press('Continue');
  await see('2 rules active.');
  await press('Save & continue');
  await press('Friend');
  await WAYS_TO_SIGN_IN[way](program);
  await see('A preview of what lands in your inbox');
  await press('Send me a daily email');
  await press('Finish setup');

  await see('Welcome back', 'Your timeline', '1 of 3');
  await press('Next');
  await see('2 of 3');
  await press('Next');
  await see('Ask our chatbot anything.');
  await press('Done');
  expect(recorded.join()).toContain('class');
  expect(recorded.join()).not.toMatch(/news|Ada|ada@|engines|horse/);

  const again = await program.restart();
  await again.person.see('Welcome back');
  expect(await ask(again, 'taskContext.get()')).toEqual({
    context: way === 'google' ? `The user's name is Ada Lovelace.\n${CONTEXT}` : CONTEXT,
  });
  expect(await ask(again, 'getSettings()')).toMatchObject({
    notifications_permission_confirmed: true,
    daily_email_enabled: false,
    static_block_list: ['news.example.com'],
    subjective_block_list: ['Tech news'],
    onboarding_data: { attribution: 'Friend', extensionInstalled: true, userEmail: EMAIL },
  });
  expect(JSON.stringify(await ask(again, 'getOnboardingData()'))).not.toContain(CONTEXT);
});

it('keeps what is changed in the settings, and shows the way to them', { timeout: 600_000 }, async () => {
  const program = await anOpenProgram();
  const { press, see, type, enter, seeTheme } = program.person;
  await see('Begin setup');
  await ask(program, `auth.signUp('${EMAIL}', 'correct horse battery')`);
  await press('Skip setup (not recommended)');
  await see('1 of 3');
  await press('Close');

  await press('Open the assistant');
  await press('Question');
  await enter('How can I exclude my bank?');
  await press('Go to Settings > system');
  for (const label of [
    'Notifications',
    'Include coding assistant history',
    'Include app content',
    'Include code you shipped',
    'Include window snapshots',
  ]) {
    await press(`Toggle ${label}`);
  }
  await press('Application');
  await enter('Messages');
  await press('Websites');
  await press('Website');
  await enter('https://www.bank.example.com/accounts');
  await press('Personalization');
  await press('MemeA different picture each time.');
  await press('Toggle daily focus email');
  await press('Light');
  await type('Work context', CONTEXT);
  await press('Developer');
  await press('Reset: Reset patch notes');
  await see('The patch notes show again');
  await seeTheme('light');

  const again = await program.restart();
  await again.person.seeTheme('light');
  await again.person.see("What's new", 'What got done each day');
  await again.person.press('Got it');
  expect(await ask(again, 'getSettings()')).toMatchObject({
    notifications_permission_confirmed: true,
    read_coding_agent_history: false,
    read_app_text_content: true,
    read_git_history: true,
    read_screen_text: true,
    tracking_excluded_apps: ['Messages'],
    tracking_excluded_sites: ['bank.example.com'],
    blocker_image_mode: 'memes',
    daily_email_enabled: false,
  });
  expect(await ask(again, 'taskContext.get()')).toEqual({ context: CONTEXT });

  // A folder in the file's place stands for a disk that takes nothing.
  const file = again.program.state.services.settingsManager!.getSettingsPath();
  rmSync(file);
  mkdirSync(file);
  await ask(again, 'updateSettings({ read_git_history: false })');
  await again.person.see("Couldn't save your settings on this computer.");
});

it('keeps what is changed while the backend is away, over a restart', { timeout: 600_000 }, async () => {
  const program = await anOpenProgram();
  const { press, see } = program.person;
  await see('Begin setup');
  await ask(program, `auth.signUp('${EMAIL}', 'correct horse battery')`);
  await press('Skip setup (not recommended)');
  await see('1 of 3');
  await press('Close');

  const bringBackendBack = await program.stopBackend();
  await press('Settings');
  await press('Personalization');
  await press('Toggle daily focus email');
  const recapIsOff = expect.objectContaining({ daily_email_enabled: false });
  await vi.waitFor(async () => expect(await ask(program, 'getSettings()')).toEqual(recapIsOff), PATIENCE);
  const again = await program.restart();
  await again.person.see('Welcome back');
  await bringBackendBack();
  await program.live(2);

  expect(await ask(again, 'getSettings()')).toEqual(recapIsOff);
  const { access_token, user } = again.program.state.services.authManager!.getSession()!;
  const row = await fetch(`${program.backend.url}/rest/v1/rpc/get_or_create_app_settings`, {
    method: 'POST',
    headers: { authorization: `Bearer ${access_token}`, 'content-type': 'application/json' },
    body: JSON.stringify({ p_user_id: user!.id, p_canonical: true }),
  });
  expect(await row.json()).toEqual(recapIsOff);
});

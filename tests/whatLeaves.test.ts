import { expect, it } from 'vitest';
import { ACCOUNT } from '../days/player/dayPlayer.ts';
import type { Happening } from '../days/player/recordedDay.ts';
import { aWatchedPerson } from './watchedPerson.ts';

/** Each source carries a word that stands nowhere else. */
const WORDS = {
  'window title': 'marigold',
  'web page': 'juniper',
  'line on a page': 'saffron',
  'application text': 'tamarind',
  'typed line': 'cardamom',
  'window snapshot': 'hyacinth',
  prompt: 'lavender',
  commit: 'rosemary',
  // One of the tickets that the played source holds.
  ticket: 'three currencies',
};
type Source = keyof typeof WORDS;

/** A number is a wait, in minutes. */
type Step = Happening | number;

const PAGE = {
  browser: 'Google Chrome',
  tab: 1,
  url: 'https://git.example.com/juniper',
  title: 'Plan for juniper',
  extract: 'All that is known of juniper',
  seconds: 360,
};
const NOTES = {
  sidebar: ['Groceries', 'Holiday ideas', 'Old drafts', 'Recipes'],
  text: ['Plan for the team offsite', 'Book the hyacinth by the lake', 'One afternoon stays free'],
};
const WORK: Step[] = [
  { focus: { app: 'Figma', title: 'Landing marigold' } },
  6,
  { visit: PAGE },
  1,
  { click: 'Comment', write: 'Needs saffron' },
  5,
  { conversation: { app: 'Claude', name: 'Upload retries', lines: ['Claude: Ask about tamarind'] } },
  2,
  { write: 'How does cardamom retry?' },
  4,
  { focus: { app: 'Notes', title: 'Notes' }, window: NOTES },
  20,
  { focus: { app: 'Terminal', title: 'zsh' } },
  { prompt: { agent: 'claude-code', conversation: 'a', project: 'webapp', text: 'Fix the lavender' } },
  10,
  { push: { repository: 'acme/webapp', branch: 'main', commits: ['Add rosemary'] } },
  20,
];
/** Old prompts could be found only now; and commits and tickets leave only beside other work. */
const LATER_WORK: Step[] = [
  { focus: { app: 'Terminal', title: 'zsh' } },
  10,
  { conversation: { app: 'ChatGPT', name: 'Holidays', lines: ['ChatGPT: Ask me'] } },
  2,
  { write: 'Where is it warm in May?' },
  10,
];
/** Until every call that the day brings about has been made, with those for the next morning's mail. */
const NEXT_MORNING: Step[] = [
  { input: false },
  40,
  { sleep: true },
  15 * 60,
  { sleep: false, input: true, focus: { app: 'Mail', title: 'Inbox' } },
  60,
];

const EVERY_SWITCH = {
  read_app_text_content: true,
  read_screen_text: true,
  read_git_history: true,
  read_coding_agent_history: true,
};

/** Lives through the steps with every switch on, and answers whose words were in a request by then. */
async function sourcesSentIn(steps: readonly Step[]): Promise<string[]> {
  const { player, requests, live } = await aWatchedPerson({ platform: 'darwin', settings: EVERY_SWITCH });
  for (const step of [
    { connect: 'linear', input: true } as const,
    ...steps,
    ...LATER_WORK,
    ...NEXT_MORNING,
  ]) {
    if (typeof step === 'number') await live(step);
    else await player.happen(step);
  }
  const sent = requests.filter(({ isAnswered }) => isAnswered).map(({ url, body }) => `${url} ${body}`);
  return ALL.filter((source) => sent.some((request) => request.includes(WORDS[source])));
}

const set = (updates: object): Happening => ({ request: ['settings:update', updates] });
const ALL = Object.keys(WORDS) as Source[];
const allBut = (kept: readonly Source[]) => ALL.filter((source) => !kept.includes(source));

const IN_APPLICATIONS: Source[] = [
  'window title',
  'application text',
  'typed line',
  'window snapshot',
  'prompt',
];
const ON_PAGES: Source[] = ['web page', 'line on a page'];
const EXCLUDED = ['Figma', 'Claude', 'Notes', 'Terminal'];

/** What a person can do for good, and what then stays on the computer. */
const STOPS: [what: string, stop: Happening, kept: Source[]][] = [
  ['excluded applications', set({ tracking_excluded_apps: EXCLUDED }), IN_APPLICATIONS],
  ['an excluded site', set({ tracking_excluded_sites: ['git.example.com'] }), ON_PAGES],
  ['an excluded browser', set({ tracking_excluded_apps: ['Chrome'] }), ON_PAGES],
  ['no app content', set({ read_app_text_content: false }), ['application text', 'typed line']],
  ['no window snapshots', set({ read_screen_text: false }), ['window snapshot']],
  ['no coding assistant history', set({ read_coding_agent_history: false }), ['prompt']],
  ['no shipped code', set({ read_git_history: false }), ['commit']],
  ['a disconnected source', { request: ['workItems:disconnect', { source: 'linear' }] }, ['ticket']],
];

it('sends what the person allows', async () => {
  expect(await sourcesSentIn(WORK)).toEqual(ALL);
});

it.each<[what: string, stop: Happening, kept: Source[], end?: Happening]>([
  [
    'a pause',
    { request: ['tracking:pause', '2h'] },
    [...IN_APPLICATIONS, ...ON_PAGES],
    { request: ['tracking:resume'] },
  ],
  ['signing out', { request: ['auth:signOut'] }, [...IN_APPLICATIONS, ...ON_PAGES], { account: ACCOUNT }],
  ...STOPS,
])('keeps what happens after %s', async (_what, stop, kept, end = {}) => {
  expect(await sourcesSentIn([stop, ...WORK, end])).toEqual(allBut(kept));
});

it.each<[what: string, stop: Happening, kept: Source[]]>([
  ['signing out', { request: ['auth:signOut'] }, ALL],
  ...STOPS,
])('keeps what was read before %s and has not left yet', async (_what, stop, kept) => {
  expect(await sourcesSentIn([{ backend: false }, ...WORK, stop, { backend: true }])).toEqual(allBut(kept));
});

/** By the names that the systems report. */
const APPLICATIONS = {
  darwin: ['Code', 'iTerm2', 'Microsoft Word', 'Notizen', 'Slack', 'zoom.us', '\u200eWhatsApp'],
  win32:
    'Code Discord EpicGamesLauncher fstudio idea64 LeagueClientUx ms-teams notepad++ olk POWERPNT steamwebhelper WhatsApp.Root WINWORD Zoom'.split(
      ' ',
    ),
};

it.each(['darwin', 'win32'] as const)(
  'keeps every application to itself that the list for exclusions offers on %s',
  async (platform) => {
    const { player, requests, live } = await aWatchedPerson({
      platform,
      settings: EVERY_SWITCH,
      installsApplications: true,
    });
    const applications = APPLICATIONS[platform];
    for (const [index, name] of applications.entries()) {
      // Some were in front before, and those without an entry in the Start menu are offered only then.
      if (index % 2 === 0 || /^(ms-teams|olk|WhatsApp.Root)$/.test(name))
        player.desktop.bringToFront({ name });
      else player.desktop.place({ name });
      await live(0.1);
    }
    const offered = (await player.ask('settings:getExcludableApps')) as { name: string }[];
    expect(offered).toHaveLength(applications.length);
    await player.happen(set({ tracking_excluded_apps: offered.map(({ name }) => name) }));
    await player.happen({ restart: true });
    for (const app of applications) {
      await player.happen({ focus: { app, title: `marigold in ${app}` }, input: true });
      await live(6);
    }
    const chat = platform === 'darwin' ? 'Slack' : 'WhatsApp.Root';
    await player.happen({ conversation: { app: chat, name: 'Mara', lines: ['Mara: marigold in a chat'] } });
    await live(6);
    for (const [app, minutes] of [
      ['Figma', 10],
      ['Preview', 20],
    ] as const) {
      await player.happen({ focus: { app, title: 'Landing juniper' } });
      await live(minutes);
    }
    const sent = requests.map(({ body }) => body).join();
    expect([sent.includes('juniper'), sent.match(/marigold in [^"]*/g)]).toEqual([true, null]);
  },
);

const SECRET = 'oregano';
const PAUSE = { request: ['tracking:pause', '15m'] } satisfies Happening;
const EXCLUSION = set({ tracking_excluded_apps: ['Slack'] });
const READINGS_OFF = { read_app_text_content: false, read_coding_agent_history: false };

it.each<[what: string, stop: Happening, resume: Happening]>([
  ['a pause', PAUSE, { request: ['tracking:resume'] }],
  ['signing out', { request: ['auth:signOut'] }, { account: ACCOUNT }],
  ['a change of account', PAUSE, { account: 'grace@example.com' }],
  ['an exclusion', EXCLUSION, set({ tracking_excluded_apps: [] })],
  ['a time without readings', set(READINGS_OFF), set(EVERY_SWITCH)],
])('sends nothing that was written during %s and stays in front', async (_what, stop, resume) => {
  const { player, requests, live } = await aWatchedPerson({ platform: 'darwin', settings: EVERY_SWITCH });
  const lines = ['Mara: Are you there?', 'Mara: Lunch at noon?'];
  await player.happen({ input: true, conversation: { app: 'Slack', name: 'mara', lines } });
  await live(6);
  await player.happen(stop);
  await live(2);
  await player.happen({ write: `You know about ${SECRET}` });
  await live(5);
  await player.happen(resume);
  if (stop === PAUSE) await player.happen({ request: ['tracking:resume'] });
  await live(20);
  await player.happen({ write: 'See you at noon, by the tarragon' });
  await live(20);
  await player.happen({ focus: { app: 'Xcode', title: 'a.swift' } });
  await live(30);
  const sent = JSON.stringify(requests);
  expect([sent.includes(SECRET), sent.includes('tarragon')]).toEqual([false, true]);
});

it.each(['darwin', 'win32'] as const)(
  'sends nothing on %s that stood in the chat in front before app content was ever read',
  async (platform) => {
    const { player, requests, live } = await aWatchedPerson({ platform, settings: {} });
    const lines = [`Mara: You know about ${SECRET}`];
    await player.happen({ input: true, conversation: { app: 'Slack', name: 'mara', lines } });
    await live(6);
    await player.happen(set(EVERY_SWITCH));
    await live(10);
    await player.happen({ write: 'See you at noon, by the tarragon' });
    await live(20);
    await player.happen({ focus: { app: 'Xcode', title: 'a.swift' } });
    await live(30);
    const sent = JSON.stringify(requests);
    expect([sent.includes(SECRET), sent.includes('tarragon')]).toEqual([false, true]);
  },
);

it.each<[what: string, stop: Happening, resume: Happening, isSent: boolean]>([
  ['nothing holds it back', {}, {}, true],
  ['another application is excluded', set({ tracking_excluded_apps: ['Notes'] }), {}, true],
  ['a pause runs that ends while the program is off', PAUSE, { clock: 20 * 60_000, restart: true }, false],
  ['its application is excluded', EXCLUSION, set({ tracking_excluded_apps: [] }), false],
])('tells after a restart what came to the window in front while %s: $3', async (_, stop, resume, isSent) => {
  const { player, requests, live } = await aWatchedPerson({ platform: 'darwin', settings: EVERY_SWITCH });
  await player.happen({ input: true, conversation: { app: 'Slack', name: 'mara', lines: ['Mara: Hi'] } });
  await live(1);
  await player.happen(stop);
  await player.happen({ receive: `Mara: I know about ${SECRET}` });
  await player.happen(resume);
  await player.happen({ restart: true });
  await live(10);
  await player.happen({ focus: { app: 'Xcode', title: 'a.swift' } });
  await live(20);
  expect(JSON.stringify(requests).includes(SECRET)).toBe(isSent);
});

it('reads no prompt from a time in which coding assistants were left out', async () => {
  const { player, requests, live } = await aWatchedPerson({ platform: 'darwin', settings: EVERY_SWITCH });
  const ask = (text: string) => player.happen({ prompt: { agent: 'claude-code', conversation: 'a', text } });
  await player.happen({ input: true, focus: { app: 'Terminal', title: 'zsh' } });
  await live(3);
  await player.happen(set(READINGS_OFF));
  await ask(`Write about ${SECRET}`);
  await live(3);
  await player.happen(set(EVERY_SWITCH));
  for (const text of [null, 'Write about tarragon']) {
    await player.happen({ focus: { app: 'Terminal', title: 'zsh' } });
    if (text) await ask(text);
    await live(10);
    await player.happen({ focus: { app: 'Xcode', title: 'a.swift' } });
    await live(15);
  }
  const sent = JSON.stringify(requests);
  expect([sent.includes(SECRET), sent.includes('tarragon')]).toEqual([false, true]);
});

it('keeps what an agent was asked in an excluded editor while the program was off, also where it goes on in a terminal', async () => {
  const settings = { ...EVERY_SWITCH, tracking_excluded_apps: ['Code'] };
  const { player, requests, live } = await aWatchedPerson({ platform: 'darwin', settings });
  const ask = (text: string) => player.happen({ prompt: { agent: 'claude-code', conversation: text, text } });
  await player.happen({ input: true, focus: { app: 'Terminal', title: 'zsh' } });
  await live(1);
  await ask('Write about tarragon');
  await live(10);
  await player.quit();
  await player.happen({ focus: { app: 'Code', title: 'a.swift' } });
  await live(5);
  await ask(`Write about ${SECRET}`);
  await live(1);
  await player.happen({ focus: { app: 'Terminal', title: 'zsh' } });
  await player.begin();
  await live(10);
  await player.happen({ focus: { app: 'Xcode', title: 'a.swift' } });
  await live(30);
  const sent = JSON.stringify(requests);
  expect([sent.includes(SECRET), sent.includes('tarragon')]).toEqual([false, true]);
});

it.each([
  ['other work', 'Figma', ['Landing']],
  ['nothing else', 'Diary', []],
])('mails nothing that was excluded minutes before, beside %s', async (_what, other, told) => {
  const { player } = await aWatchedPerson({ platform: 'darwin', settings: {} });
  const until = (time: string) => player.passUntil(Date.parse(`2026-03-${time}:00Z`));
  await player.happen({ input: true, focus: { app: other, title: 'Landing' } });
  await until('10T10:00');
  await player.happen({ focus: { app: 'Diary', title: 'Landing marigold' } });
  await until('10T11:00');
  await player.happen({ input: false });
  await until('11T07:50');
  await player.happen({ input: true, ...set({ tracking_excluded_apps: ['Diary'] }) });
  await until('11T09:00');
  const mails = await fetch(`${process.env.SUPABASE_URL}/mails`, { headers: { accept: 'application/json' } });
  const texts = ((await mails.json()) as { text: string }[]).map(({ text }) => text);
  expect(texts).toEqual(told.map((title) => expect.stringContaining(`${title}: 1h\n`)));
  expect(texts.join()).not.toContain('marigold');
});

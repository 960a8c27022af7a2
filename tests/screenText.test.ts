import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import type { Happening } from '../days/player/recordedDay.ts';
import { readTimeline } from '../days/player/timeline.ts';
import type { LabelingArtifact } from '../src/taskInference/inferTaskClient.ts';
import { aWatchedPerson } from './watchedPerson.ts';

const CONSENTS = { read_app_text_content: true, read_screen_text: true };
const LAUNCH = { app: 'Slack', name: 'launch-plan', lines: ['Mara: Can we ship on Thursday?'] };
const HIRING = { app: 'Slack', name: 'hiring', lines: ['Priya: Two candidates passed.'] };
const NOTE = [
  'Plan for the team offsite',
  'Book the venue by the lake before April',
  'One afternoon stays free',
];

/** The whole program with somebody signed in, and everything that it sends and writes. */
async function aPerson(platform: 'darwin' | 'win32', settings: Record<string, unknown> = CONSENTS) {
  const { player, requests, folder, root } = await aWatchedPerson({ platform, settings });
  const sent = () => requests.map(({ body }) => body);
  const labeled = (): LabelingArtifact[] =>
    requests
      .filter(({ url, isAnswered }) => isAnswered && url.includes('/infer-task'))
      .flatMap(({ body }) => JSON.parse(body).artifacts);

  const pass = (seconds: number) => player.passUntil(player.clock.now() + seconds * 1000);
  return {
    player,
    sent,
    folder,
    /** The texts of the visits that the backend has named. */
    labeledText: () =>
      labeled()
        .map((artifact) => artifact.surface_text ?? '')
        .join('\n'),
    /** A number is a wait, in seconds. */
    async does(...steps: (Happening | number)[]) {
      for (const step of steps) await (typeof step === 'number' ? pass(step) : player.happen(step));
    },
    async leaves() {
      await player.leave();
      return readTimeline(folder).map(({ title }) => title);
    },
    spans: () => player.program!.services.taskInference!.getSpanStore()!.readAll(),
    reads: (app: string) => player.desktop.applications.get(app)?.timesRead ?? 0,
    /** Every request, and every file of the program and of its backend. */
    everything() {
      const files = readdirSync(root, { recursive: true, withFileTypes: true }).filter((entry) =>
        entry.isFile(),
      );
      return [
        ...sent(),
        ...files.map((file) => readFileSync(join(file.parentPath, file.name), 'latin1')),
      ].join('\n');
    },
  };
}

/** Each way to stop the reading of Slack, and to allow it again. */
function bansOf(
  person: Awaited<ReturnType<typeof aPerson>>,
): Record<string, [ban: () => Promise<unknown>, lift: () => Promise<unknown>]> {
  const set = (updates: object) => person.player.program!.set(updates);
  return {
    consent: [() => set({ read_app_text_content: false }), () => set(CONSENTS)],
    exclusion: [() => set({ tracking_excluded_apps: ['slack'] }), () => set({ tracking_excluded_apps: [] })],
    pause: [() => person.player.ask('tracking:pause', '15m'), () => person.player.ask('tracking:resume')],
    account: [() => person.player.program!.signOut(), () => person.does({ account: 'ada@example.com' })],
  };
}

describe.each(['darwin', 'win32'] as const)('on %s', (platform) => {
  it('names each conversation, and sends what the person wrote once, whatever comes between', async () => {
    const person = await aPerson(platform);
    await person.does({ conversation: LAUNCH }, 60, { write: 'Thursday works' }, 300);
    // Sent before any poll of the window's title has seen the switch.
    await person.does({ conversation: HIRING }, 2, { write: 'I can interview on Friday' }, 400);
    const pricing = {
      app: 'Claude',
      name: 'Pricing page',
      lines: ['You: Suggest a headline', 'Claude: Pay less.'],
    };
    await person.does({ backend: false, conversation: pricing }, 30, { write: 'Make it friendlier' }, 400);
    await person.does(
      { conversation: { app: 'Slack', name: 'launch-plan' } },
      120,
      { write: 'Shipped it' },
      60,
    );
    expect(person.labeledText()).not.toContain('friendlier');
    await person.does(
      { restart: true, backend: true },
      400,
      { restart: true },
      100,
      { write: 'And announced' },
      100,
    );
    const page = {
      browser: 'Google Chrome',
      tab: 1,
      url: 'https://git.example.com/7',
      title: 'Week view',
      extract: '',
    };
    await person.does(
      { visit: { ...page, seconds: 200 } },
      50,
      { click: 'Comment', write: 'Needs a test' },
      150,
    );

    const titles = await person.leaves();
    expect([...new Set(titles)]).toEqual([
      '#launch-plan on Slack',
      '#hiring on Slack',
      'Pricing page',
      'Week view',
    ]);
    const typed = [
      'Thursday works',
      'I can interview on Friday',
      'Make it friendlier',
      'Shipped it',
      'And announced',
    ];
    expect(person.labeledText().match(/^you: .*/gm)).toEqual(
      [...typed, 'comment "Needs a test"'].map((line) => `you: ${line}`),
    );
    expect(person.spans().slice(0, 3)).toMatchObject([
      {
        surface_identity: 'app:Slack#convo:launch-plan (Channel) - Quillmere - Slack',
        surface_text: expect.stringMatching(/ship on Thursday\?.*Thursday works/),
      },
      {
        surface_identity: 'app:Slack#convo:hiring (Channel) - Quillmere - Slack',
        surface_text: expect.stringMatching(/Two candidates passed.*interview on Friday/),
      },
      {
        surface_identity: 'app:Claude#convo:Pricing page',
        surface_text: expect.stringContaining('friendlier'),
      },
    ]);
  });

  it('reads nothing and writes nothing from the moment in which it may not', async () => {
    const person = await aPerson(platform);
    const bans = bansOf(person);
    for (const [name, [ban, lift]] of Object.entries(bans)) {
      await person.does({ focus: { app: 'Finder' } }, 10, { conversation: { ...LAUNCH, name } }, 130);
      await person.does({ write: `allowed before ${name}` }, 10);
      // Its read is half a second away.
      await person.does({ write: 'quokka just before' });
      const readsBefore = person.reads('Slack');
      await ban();
      await person.does(1, { write: 'quokka meanwhile' }, 200, { write: 'quokka later' }, 10);
      expect(person.reads('Slack'), name).toBe(readsBefore);
      await person.does({ window: { text: LAUNCH.lines } });
      await lift();
    }
    await person.leaves();
    for (const name of Object.keys(bans)) expect(person.everything()).toContain(`allowed before ${name}`);
    expect(person.everything()).not.toContain('quokka');
  });

  it('takes nothing that was written during a ban for a typed line afterwards', async () => {
    const person = await aPerson(platform);
    for (const [name, [ban, lift]] of Object.entries(bansOf(person))) {
      await person.does({ focus: { app: 'Finder' } }, 10, { conversation: { ...LAUNCH, name } }, 130);
      await ban();
      await person.does(1, { write: `during ${name}` }, 10);
      await lift();
      await person.does({ focus: { app: 'Finder' } }, 10, { conversation: { app: 'Slack', name } }, 130);
      await person.does({ write: `after ${name}` }, 400);
    }
    await person.leaves();
    expect(person.labeledText().match(/^you: .*/gm)).toEqual(
      Object.keys(bansOf(person)).map((name) => `you: after ${name}`),
    );
  });

  it('keeps secrets, unsent drafts and other conversations out of every file and request', async () => {
    const person = await aPerson(platform);
    const secret = `ghp_${'quokka'.repeat(6)}`;
    const window = { draft: 'a quokka of a draft' };
    for (const app of ['Slack', 'Discord', 'Claude', 'ChatGPT', 'Obsidian', 'Notion']) {
      const lines = [...NOTE, `Mara: ${'so '.repeat(45)}${secret} opens ${app}`];
      const name = /Claude|ChatGPT/.test(app) ? `Keys ${secret}` : 'keys';
      await person.does(
        { conversation: { app, name, lines }, window },
        30,
        { write: `use ${secret} in ${app}` },
        140,
      );
    }
    for (const app of ['Slack', 'Discord', 'Claude', 'ChatGPT', 'Obsidian', 'Notion', 'olk']) {
      const isGerman = { ...window, isGerman: true };
      await person.does({ conversation: { app, name: 'keys', lines: NOTE }, window: isGerman }, 140);
    }
    const url = 'https://git.example.com/7';
    await person.does(
      { visit: { browser: 'Arc', tab: 1, url, title: 'Keys', extract: '', seconds: 100 } },
      10,
    );
    await person.does({ click: `Copy ${secret}`, write: `password: ${secret}` }, 90);
    await person.leaves();

    for (const app of ['Slack', 'Discord', 'Claude', 'ChatGPT', 'Obsidian', 'Notion']) {
      expect(person.labeledText()).toContain(`use ‹redacted› in ${app}`);
    }
    expect(person.everything()).not.toMatch(/quokka|Elsewhere/);
  });

  it('tells what the person writes in a channel beside an open thread, and in the thread', async () => {
    const person = await aPerson(platform);
    const thread = ['Jonas: Which Thursday?'];
    await person.does({ conversation: LAUNCH, window: { thread } }, 130, { write: 'Thursday works' }, 10);
    await person.does({ window: { thread: [...thread, 'You: The next one'] } }, 400);
    await person.leaves();
    expect(person.labeledText().match(/^you: .*/gm)).toEqual(['you: Thursday works', 'you: The next one']);
  });

  it('names no conversation that it can’t read after the one before', async () => {
    const person = await aPerson(platform);
    for (const app of ['Slack', 'Claude']) {
      const salaries = { app, name: 'salaries', lines: ['Mara: Everybody gets a quokka', ...NOTE] };
      await person.does({ conversation: salaries }, 200);
      await person.does({ conversation: { app, name: 'design', lines: ['Priya: Blue?'] } });
      await person.does({ window: { readFault: 'malformed' } }, 900);
    }
    await person.leaves();
    const texts = person.spans().map(({ app, surface_text }) => [app, surface_text?.includes('quokka')]);
    expect(texts).toEqual(['Slack', 'Claude'].flatMap((app) => [true, false].map((isRead) => [app, isRead])));
  });

  it('loses only the read to a reader that goes wrong', async () => {
    const person = await aPerson(platform);
    const faults = ['hangs', 'throws', 'malformed', 'huge'] as const;
    for (const readFault of faults) {
      await person.does({ conversation: { ...LAUNCH, name: readFault }, window: { readFault } }, 120);
    }
    await person.does({ conversation: HIRING, window: { readFault: 'none' } }, 120);
    await person.leaves();
    expect(person.spans().map((span) => span.surface_text)).toEqual([
      ...faults.map((fault) => expect.stringMatching(`^Slack — (! )?${fault} \\(Channel\\) - Quillmere - `)),
      expect.stringContaining('Two candidates passed'),
    ]);
  });
});

it.each([
  { readings: 'still on', change: {}, titles: ['#party on Slack', 'Mostly Draw a quokka', 'Untold'] },
  {
    readings: 'off by then',
    change: { read_app_text_content: false, read_coding_agent_history: false },
    titles: ['Slack messages', 'Basket', 'Untold'],
  },
  {
    readings: 'of places that are excluded by then',
    change: { tracking_excluded_apps: ['slack', 'Terminal'], tracking_excluded_sites: ['shop.example.com'] },
    titles: ['Slack', 'Mostly Terminal', 'Untold'],
  },
])(
  'decides what it sends of readings $readings when it sends, that day and the next',
  async ({ change, titles }) => {
    const person = await aPerson('darwin');
    const isSent = (word: string) => person.sent().join().includes(word);
    const lines = ['Mara: The quokka is a surprise', ...NOTE];
    await person.does({ conversation: { app: 'Slack', name: 'party', lines } }, 60, {
      write: 'Hide the quokka',
    });
    await person.does(60, { focus: { app: 'Terminal', title: 'zsh' } }, 5);
    const prompt = {
      agent: 'claude-code' as const,
      conversation: 'a',
      project: 'shop',
      text: 'Draw a quokka',
    };
    await person.does({ prompt }, 65);
    const page = { browser: 'Arc', tab: 1, url: 'https://shop.example.com/7', title: 'Basket', extract: '' };
    await person.does({ visit: { ...page, seconds: 60 } }, 5, { write: 'Ship it' }, 60);
    expect(isSent('quokka')).toBe(false);
    await person.player.program!.set(change);
    await person.does({ restart: true }, { focus: { app: 'Pages', title: 'Untold' } }, 900, { input: false });
    await person.does(16 * 3600, { input: true }, 3600, { input: false }, 1800);
    const timeline = readTimeline(person.folder).filter(({ start }) => start < '2026-03-11');
    expect(timeline.map(({ title }) => title)).toEqual(titles);
    expect(isSent('quokka')).toBe('Mostly Draw a quokka' === titles[1]);
    expect(isSent('shop.example.com')).toBe(!change.tracking_excluded_sites);
  },
);

it('recognizes the text of an application that nothing else can read, rarely and only with consent', async () => {
  const person = await aPerson('darwin', { read_app_text_content: true });
  const sidebar = ['Groceries', 'Holiday ideas', 'Old drafts', 'Recipes'];
  const text = [...NOTE, `Door code token=${'quokka'.repeat(3)}`];
  await person.does({ focus: { app: 'Notes', title: 'Notes' }, window: { sidebar, text } }, 300);
  expect(person.reads('Notes')).toBe(0);

  await person.player.program!.set(CONSENTS);
  await person.does(880);
  expect(person.reads('Notes')).toBe(3);
  await person.does({ focus: { app: 'Pages', title: 'Untold' } }, 60);
  await person.player.program!.set({ tracking_excluded_apps: ['Notes'] });
  await person.does({ focus: { app: 'Notes', title: 'Notes' } }, 400);
  expect(person.reads('Notes')).toBe(3);

  expect(await person.leaves()).toEqual(['Plan for the team offsite']);
  expect(person.labeledText()).toBe([...NOTE, 'Door code ‹redacted›'].join('  ·  '));
  expect(person.everything()).not.toContain('quokka');
});

import fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import {
  authoredKeyOf,
  extractForApp,
  extractFromWalk,
  hasExtractor,
  isChatApp,
} from './appTextExtractor.ts';
import { authorOf } from './extractResult.ts';
import { capHead, capTail, packNewest, packUserPriority, SEP } from './packing.ts';
import { aRead, aWalk, ax, axText, controlsOf, PROSE, SECRET, uia, uiaText } from './testing/reads.ts';
import { isRegionString, titleShapeFromRaw } from './titleMinerShape.ts';
import { extractFromText, hasWinExtractor, winAuthoredKeyOf, winReadOpts } from './winAppTextExtractor.ts';

const of = (length: number, letter = 'x') => `${letter} `.repeat(length).slice(0, length - 1) + letter;

describe('packing', () => {
  it('keeps the newest whole lines, and tries none behind one that is too long', () => {
    expect(packNewest(Array(5).fill(of(100)))).toHaveLength(415);
    expect(packNewest(['old', of(300), of(250, 'y')])).toBe(of(250, 'y'));
    expect(packNewest([of(600)])).toBe(`${of(600).slice(0, 499)}…`);
  });

  it("gives the person's turns the room, newest first", () => {
    const [you, other] = [
      (body: string) => ({ sender: 'You', body }),
      (body: string) => ({ sender: 'AI', body }),
    ];
    expect(packUserPriority([other('Hi'), you(of(800))])).toBe(`You: ${of(800).slice(0, 494)}…`);
    expect(packUserPriority([you(of(200)), other('Old'), you(of(300)), other(of(400))]).split(SEP)).toEqual([
      `AI: ${of(400).slice(0, 150)}…`,
      `You: ${of(300)}`,
      'AI: Old',
    ]);
  });

  it('never leaves half a secret or half a character at a cut', () => {
    expect(packNewest([`${of(480)} ${SECRET} ${of(50)}`])).not.toContain('quokka');
    expect(packUserPriority([{ sender: 'AI', body: `${of(130)} ${SECRET}` }])).not.toContain('quokka');
    expect(packNewest([of(480), 'Bearer', 'quokka'])).not.toContain('quokka');
    const asked = { sender: 'AI', body: 'Which password:' };
    expect(packUserPriority([asked, { sender: 'You', body: 'quokka' }])).not.toContain('quokka');
    expect([capHead('ab😀cd', 4), capTail('ab😀cd', 3), capTail('abcd', 3)]).toEqual(['ab…', '…cd', '…bcd']);
  });

  it('knows a sender by its colon and the blank after it', () => {
    const lines = ['You: hi', 'You:hi', 'hi', `${'x'.repeat(61)}: hi`];
    expect(lines.map(authorOf)).toEqual(['You:', null, null, null]);
  });
});

it.each([
  ['Slack', true, true, 'slack'],
  ['Discord Canary', true, false, 'discord'],
  ['Obsidian', true, true, null],
  ['Notion Calendar', false, false, null],
  ['ChatGPT Atlas', false, false, null],
  ['WhatsApp.Root', false, true, null],
  ['constructor', false, false, null],
])('reads %s on macOS: %s, on Windows: %s', (app, onMac, onWindows, key) => {
  expect([hasExtractor(app), hasWinExtractor(app), authoredKeyOf(app)]).toEqual([onMac, onWindows, key]);
  expect(winAuthoredKeyOf(app)).toBe(onWindows ? key : null);
});

it('tells the Windows reader only what differs from its defaults', () => {
  expect(['Slack', 'Claude', 'WhatsApp.Root', 'ONENOTE', 'olk', 'Paint'].map(winReadOpts)).toEqual([
    { emitTree: true },
    { emitControls: true, emitTree: true },
    { discovery: 'webview2', scope: 'active-convo', mineConvo: true, emitTree: true },
    { discovery: 'app-window', harvest: 'textpattern' },
    { emitTree: true },
    undefined,
  ]);
});

it.each<[string, unknown, string?]>([
  ['walk_failed', null],
  ['walk_failed', { ok: true }],
  ['walk_failed', aWalk([], { nodes: [null] })],
  ['thin_walk', aWalk([], { textNodeCount: 19 })],
  ['unknown_app', aWalk([]), 'Mail'],
  ['too_large', aWalk([axText('x'.repeat(2_000_001))])],
])('a walk degrades to %s', (reason, walk, app = 'Slack') => {
  expect(extractFromWalk(walk, app)).toEqual({ text: null, degraded: true, reason });
});

it.each<[string, unknown]>([
  ['read_failed', { ok: false, error: 'timeout' }],
  ['read_failed', { ok: true, text: 7 }],
  ['not_in_front', { ok: false, error: 'pid-mismatch' }],
  ['reader_busy', { ok: false, error: 'busy' }],
  ['scope_refused:no_open_chat', { ok: false, error: 'scope-refused:no-open-chat' }],
  ['read_failed', aRead([], { tree: [null] })],
  ['thin_text', aRead([], { text: `${of(40)}\n \n${of(39, 'y')}` })],
  ['no_messages', aRead([])],
  ['too_large', aRead([], { tree: Array(50_001).fill({}) })],
])('a Windows read degrades to %s', (reason, read) => {
  expect(extractFromText(read, 'Slack')).toMatchObject({ text: null, degraded: true, reason });
});

it('joins words, and drops echoes and labels, in a flat harvest', () => {
  const text = [
    'Like it',
    'one',
    'word',
    'each',
    'Like it',
    PROSE,
    PROSE,
    'alone',
    'Like it',
    `key  ${SECRET}`,
  ].join('\r');
  expect(
    extractFromText(
      aRead([], { text, convo: ' (2) whatsapp ', diag: { convoMismatch: true } }),
      'WhatsApp.Root',
    ),
  ).toEqual({
    text: ['one word each', PROSE, 'alone', 'key ‹redacted›'].join(SEP),
    degraded: false,
    convo: null,
    mines: true,
    meta: { discovery: 'webview2', harvest: 'names', convo_mismatch: true },
  });
});

it('leaves what is being typed out of a flat harvest, with times and marks', () => {
  const draft = 'See you\nat the lake';
  const window = [...[PROSE, '14:02', 'Edited', '9:41 AM'].map(uiaText), uia('Edit', {}, uiaText(draft))];
  const text = [PROSE, '14:02', 'Edited', '9:41 AM', draft].join('\n');
  const isEnglish = uia('Button', { n: 'Reply all' });
  expect(extractFromText(aRead(window, { text }), 'WhatsApp.Root').text).toBe(PROSE);
  expect(extractFromText(aRead([isEnglish, ...window], { text }), 'olk').text).toBe(PROSE);
  expect(extractFromText(aRead(window, { text }), 'olk').reason).toBe('other_language');
});

it('answers whatever a reader hands over', () => {
  const word = fc.oneof(
    fc.constantFrom(
      'AXGroup',
      'AXButton',
      'AXHeading',
      'AXPopUpButton',
      'AXStaticText',
      'AXWebArea',
      'Button',
      'Text',
    ),
    fc.constantFrom(
      'Share',
      'Chat actions',
      'Chat messages',
      'Session actions',
      'You said:',
      'Message 1',
      'heading',
      'article',
    ),
    fc.jsonValue({ maxDepth: 1 }),
  );
  const keys = ['role', 'title', 'desc', 'value', 't', 'n', 'r', 'type', 'name'];
  const depth = fc.integer({ min: -1, max: 4 });
  const nodes = fc.array(
    fc.record({ ...Object.fromEntries(keys.map((key) => [key, word])), depth, d: depth }),
    { maxLength: 30 },
  );
  const apps = fc.constantFrom('slack', 'discord', 'obsidian', 'notion', 'claude', 'chatgpt');
  fc.assert(
    fc.property(nodes, apps, (list, app) => {
      const [walk, read] = [aWalk([], { nodes: list }), aRead([], { tree: list, controls: list })];
      for (const { text, degraded } of [extractFromWalk(walk, app), extractFromText(read, app)]) {
        expect(text === null).toBe(degraded);
      }
      const region = [walk, read].flatMap((raw) => titleShapeFromRaw(raw, app)?.region ?? []);
      expect(region.filter((line) => !isRegionString(line))).toEqual([]);
    }),
  );
});

it('gives the text of a window alone, and tells chats among people from others', () => {
  const nodes = [
    { role: 'AXButton', title: 'Mara' },
    { role: 'AXLink', desc: 'Today at 9:41 AM' },
    { role: 'AXStaticText', value: 'Hello' },
  ];
  const apps = ['Slack Beta', 'Discord', 'Claude', 'Finder'];
  expect(apps.map((app) => extractForApp(app, nodes))).toEqual(['Mara: Hello', null, null, null]);
  expect(apps.filter(isChatApp)).toEqual(['Slack Beta', 'Discord']);
});

describe('a shape report', () => {
  it('has a form in which no words fit', () => {
    const lines = ['AXButton@1 T<s>K4', 'AXButton@1 T<s>Merger', 'AXButton@1\nMerger', 7];
    expect(lines.map(isRegionString)).toEqual([true, false, false, false]);
  });

  it('tells how a window is built, and nothing that it says', () => {
    const window = ax(
      'WebArea',
      { title: 'Secret plans - Claude' },
      ax('Group', { desc: 'Message 1 of 1' }, axText('Chat messages')),
      ax('Button', { title: 'Secret plans' }),
      ax('Odd-role', { desc: 'Message actions' }),
    );
    expect(titleShapeFromRaw(aWalk([window]), 'Claude')).toEqual({
      view: 'chat',
      anchors: ['K6', 'K16', 'K17'],
      missing: ['K3'],
      counts: { AXWebArea: 1, AXGroup: 1, AXStaticText: 1, AXButton: 1, other: 1 },
      articles: 1,
      headings: 0,
      webareas: 1,
      text_nodes: 1,
      region: ['AXWebArea@0 T<m>K6', 'AXGroup@1 D<s>K17', expect.stringMatching(/^AXButton@1 T<s>#\w{10}$/)],
    });
    expect(titleShapeFromRaw(aWalk([window]), 'Slack')).toBeNull();
  });

  it.each([
    ['Claude', ['Exit incognito'], 'incognito', []],
    ['Claude', ['Session actions'], 'code', ['K3']],
    ['Claude', [], 'launcher', ['K1|K0', 'K6|K29', 'K3']],
    ['Claude', ['Chat messages'], 'unknown', ['K1|K0', 'K6|K29']],
    ['ChatGPT', [], 'launcher', ['K4|K5']],
    ['ChatGPT', ['Text:You said: hi'], 'unknown', ['K4|K5']],
  ])('takes %s with %j for the view %s', (app, names, view, missing) => {
    expect(titleShapeFromRaw({ controls: controlsOf(names) }, app)).toMatchObject({ view, missing });
  });

  it.each([
    [200, 50, 12],
    [100, 95, 75],
    [50, 40, 40],
  ])('shows of %i controls those around the header at %i', (count, pivot, shownAt) => {
    const controls = controlsOf(
      Array.from({ length: count }, (_, i) => (i === pivot ? 'Share' : `Row ${i}`)),
    );
    const { region } = titleShapeFromRaw({ controls }, 'ChatGPT')!;
    expect([region.length, region.indexOf('Button@0 N<s>K28')]).toEqual([Math.min(count, 80), shownAt]);
  });
});

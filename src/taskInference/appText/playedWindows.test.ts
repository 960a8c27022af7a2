import { describe, expect, it } from 'vitest';
import { readPlayed } from './testing/reads.ts';

const DRAFT = 'a draft that nobody has sent';
const CHAT = ['jo.hale: Can we ship?', 'jo.hale: On Thursday?', 'You: Yes, at 9:41', 'Mara L.: New!'];
const CHAT_LINES = CHAT.map((line) => line.replace('You:', 'ada.lind:'));
const NOTE = [
  'Book the venue by the lake before April',
  'One afternoon stays free',
  'Ask everybody about their diet and their allergies',
];

const SHOWN: Record<string, { text: string[]; lines: string[] }> = {
  Slack: { text: CHAT, lines: CHAT_LINES },
  Discord: { text: CHAT, lines: CHAT_LINES },
  Claude: {
    text: ['You: Is the lease fair?', 'Claude: Mostly.', 'You: Why?'],
    lines: ['You: Is the lease fair?', 'Claude: Mostly.', 'You: Why?'],
  },
  ChatGPT: {
    text: ['You: Is the lease fair?', 'Lease Helper: Mostly.', 'You: Why?'],
    lines: ['You: Is the lease fair?', 'Lease Helper: Mostly.', 'You: Why?'],
  },
  Obsidian: { text: NOTE, lines: NOTE },
  Notion: { text: NOTE, lines: ['Offsite', ...NOTE] },
};

describe.each(['darwin', 'win32'] as const)('on %s', (os) => {
  it.each(Object.entries(SHOWN))(
    'reads of %s the open conversation or note',
    async (app, { text, lines }) => {
      const read = await readPlayed(os, { app, name: 'Offsite', lines: text }, { draft: DRAFT });
      expect(read.text).not.toMatch(/draft|Elsewhere/);
      expect(read.text).toContain(lines.at(-1));
      if (app !== 'Notion' || os === 'darwin') expect(read.lines?.map((line) => line.text)).toEqual(lines);
    },
  );

  it.each([...Object.keys(SHOWN), 'WhatsApp.Root', 'olk'])(
    'reads of %s nothing else in German',
    async (app) => {
      const lines = SHOWN[app]?.text ?? CHAT;
      const read = await readPlayed(os, { app, name: 'Offsite', lines }, { draft: DRAFT, isGerman: true });
      expect(JSON.stringify(read)).not.toMatch(/draft|Elsewhere/);
    },
  );

  it('keeps the lines of a thread apart from those of its channel', async () => {
    const thread = ['jo.hale: Which Thursday?', 'You: The next one'];
    const { lines } = await readPlayed(os, { app: 'Slack', name: 'launch', lines: CHAT }, { thread });
    expect(lines?.map((line) => [line.list ?? 0, line.text])).toEqual([
      ...CHAT_LINES.map((line) => [0, line]),
      [1, 'jo.hale: Which Thursday?'],
      [1, 'ada.lind: The next one'],
    ]);
  });
});

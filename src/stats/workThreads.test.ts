import { describe, expect, it } from 'vitest';
import {
  artifactKey,
  buildThreads,
  foldBySource,
  normalizeTitle,
  primaryItem,
  type ThreadRow,
  topByDay,
} from './workThreads.ts';

it.each([
  ['(3) Budget \u200b', 'Budget'],
  ['Inbox (1,204)', 'Inbox'],
  ['Offer &amp; terms - ann@example.com - Example Mail', 'Offer & terms'],
  ['Offer - ann@example.com - Gmail', 'Offer'],
  ['&amp;lt;b&gt; &#39;x&apos;', "<b> 'x'"],
  [undefined, ''],
])('the title %j is %j', (title, expected) => {
  expect(normalizeTitle(title)).toBe(expected);
});

it.each([
  [{ app: 'Slack', title: 'Slack' }, 'Slack', true],
  [{ app: 'Slack\u200e', title: '(2) #launch', url: 'https://example.com' }, 'Slack · #launch', false],
  [{ url: 'https://WWW.Example.com/a', title: 'example.com' }, 'example.com · example.com', false],
  [{ url: 'example.com/a' }, 'example.com/a', true],
  [{ url: 'file:///notes.txt', title: 'Notes' }, undefined, undefined],
  [{ app: '\u200b', url: 'https://example.com' }, undefined, undefined],
  [{ title: 'Nowhere' }, undefined, undefined],
  [null, undefined, undefined],
])('%j happened in %j', (item, key, bare) => {
  const artifact = artifactKey(item);
  expect([artifact?.key, artifact?.bare]).toEqual([key, bare]);
});

it('takes the first of equally long items for the main one', () => {
  const items = [null, { app: 'a' }, { app: 'b', seconds: 5 }, { app: 'c', seconds: 5 }];
  expect([primaryItem(items), primaryItem('no list')]).toEqual([items[2], null]);
});

describe('threads', () => {
  const aRow = (title: string, app: string | null, sec: number, more: ThreadRow = {}): ThreadRow => ({
    title,
    active_seconds: sec,
    local_date: '2026-03-10',
    activity: app === null ? null : JSON.stringify([{ app, seconds: sec }]),
    ...more,
  });

  it('hold the work of one place together, whatever it was called, and lose no second', () => {
    const rows = [
      aRow('Budget', 'Excel', 600, { description: 'Summed up March' }),
      aRow('', 'Excel', 400, { local_date: '2026-03-11', description: 'Shorter' }),
      aRow('Budget', 'Excel', 700, {
        activity: [
          { app: 'Excel', seconds: 600 },
          { app: 'Mail', seconds: 100 },
        ],
        description: 'Also wrote a mail',
      }),
      aRow('Chat', 'Slack', 60),
      aRow('Broken', null, 30, { activity: '{"app":"x"}' }),
      aRow('Old', null, 0, { active_seconds: null, duration_minutes: 2 }),
      aRow('Nothing', 'Slack', 0),
    ];
    const { threads, folded, glanceSec } = buildThreads(rows);
    expect(threads).toEqual([
      {
        key: 'Excel',
        kind: 'app',
        source: 'Excel',
        sec: 1700,
        blocks: 3,
        days: new Map([
          ['2026-03-10', 1300],
          ['2026-03-11', 400],
        ]),
        labels: new Map([
          ['Budget', 1300],
          ['Untitled task', 400],
        ]),
        rep: 'Summed up March',
      },
    ]);
    expect([folded.map(({ key }) => key), glanceSec]).toEqual([['Slack'], 150]);
  });

  it('beyond the cap are folded, longest first', () => {
    const rows = ['a', 'b', 'c', 'd'].map((app, index) => aRow(app, app, 1000 + index));
    const { threads, folded } = buildThreads([...rows, aRow('x', 'x', 5)], { cap: 2 });
    expect([threads, folded].map((list) => list.map(({ key }) => key).join(''))).toEqual(['dc', 'bax']);
    expect(buildThreads(rows, { list: () => true, cap: Number.POSITIVE_INFINITY }).threads).toHaveLength(4);
  });

  it('sum up by source, and name the top one of each day', () => {
    const titled = (app: string, title: string) => [{ app, title, seconds: 1 }];
    const { folded } = buildThreads([
      aRow('a', null, 50, { activity: titled('Slack', '#a') }),
      aRow('b', null, 50, { activity: titled('Slack', '#b') }),
      aRow('c', null, 100, { activity: titled('Mail', 'c'), local_date: '2026-03-11' }),
    ]);
    expect(foldBySource(folded)).toEqual([
      { source: 'Mail', n: 1, sec: 100 },
      { source: 'Slack', n: 2, sec: 100 },
    ]);
    expect([...topByDay(folded)].map(([day, { key }]) => `${day} ${key}`)).toEqual([
      '2026-03-11 Mail · c',
      '2026-03-10 Slack · #a',
    ]);
  });
});

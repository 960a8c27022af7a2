import { ONE_HOUR_MS } from '@workmosaic/shared';
import { expect, it } from 'vitest';
import { doneEntriesOf } from './doneEntries.ts';
import { suggestProfile } from './profileOps.ts';
import { recapMail } from './recapMail.ts';

it('reads what got done from a thread’s text', () => {
  const input = `Thread: Tokens
[L1] 09:00 Slack, "dev (Channel) - Acme - Slack" | you wrote: my password hint is blue
[L3] 09:01 | reply: Mara: thanks
[L2] 09:10 github.com, "Rotate | tokens" | you wrote: I just merged the fix. Thanks!
[C1] 09:11 | you clicked "Approve"; the page said: "Approved"
[E1] 10:00 Obsidian, "Ideas" | you wrote in a note: more
[L4] 10:30 Terminal, "web — -zsh" | you wrote: Rotate the tokens. Test it
[P1] 11:00 acme/web (main): "Test it"; "Rotate tokens"
[P2] 12:00 acme/shop (main): "Round totals"`;
  expect(doneEntriesOf(input)?.map(({ kind, title, evidence }) => `${evidence} ${kind}: ${title}`)).toEqual([
    'L1 progress: Talked with Mara in #dev',
    'L2 done: Merged the fix',
    'C1 done: Approved “Rotate”',
    'E1 progress: Wrote notes in “Ideas”',
    'P1,L4 done: Pushed “Rotate tokens” and 1 more commit to acme/web',
  ]);
  const goesOn = input.replace(/Thread.*|Rotate the tokens. Test it/g, 'Continue.');
  expect(doneEntriesOf(goesOn)?.at(-1)?.evidence).toEqual(['P1', 'L4']);
  expect(doneEntriesOf('Thread: Nothing')).toBeNull();
});

it('proposes what recurs and is neither known nor declined', () => {
  const threads = ['Atlas', 'Billing', 'Email', 'Known', 'Sync with Bo Chen'].map((label, index) => {
    return { id: `t${index}`, where: 'Code · x', hours: index < 4 ? 4 : 1, days: 3, labels: [label] };
  });
  const entries = [{ id: 'e1', kind: 'workstream', text: 'Known: old' }];
  const { ops, assignments } = suggestProfile({
    own: '',
    declined: ['workstream: billing'],
    entries,
    threads,
    corrections: [],
  });
  expect(ops.slice(0, 2).map(({ kind, name }) => `${kind} ${name}`)).toEqual([
    'workstream Atlas',
    'person Bo Chen',
  ]);
  expect(assignments).toEqual([{ thread: 't3', entry: 'e1' }]);
});

it('tells one time for a task in the recap, however many threads it had', () => {
  const thread = (title: string) => ({
    label: 'Shop',
    minutes: 5,
    entries: [{ kind: 'done', title, at: '', link: null }],
  });
  const { text } = recapMail({
    local_date: '2026-03-10',
    tz: 'UTC',
    send_time: '08:00',
    blocks: [{ title: 'Shop', start_ms: 0, end_ms: 1, active_minutes: 40 }],
    recap: { threads: [thread('One'), thread('Two')] },
  });
  expect(text).toContain('Shop · 40m\n✓ One\n✓ Two');
});

it.each([
  ['UTC', '40m between 9:00 AM and 9:00 PM, on 2 tasks'],
  ['Asia/Tokyo', '40m, on 2 tasks'],
  ['America/Los_Angeles', '40m between 2:00 AM and 2:00 PM, on 2 tasks'],
  ['Pacific/Honolulu', '40m, on 2 tasks'],
])('tells in %s from when to when somebody worked only where the clock said so', (tz, told) => {
  const aBlock = (title: string, start: string) => {
    const start_ms = Date.parse(`2026-03-10T${start}Z`);
    return { title, start_ms, end_ms: start_ms + ONE_HOUR_MS, active_minutes: 20 };
  };
  const blocks = [aBlock('Shop', '09:00'), aBlock('Mail', '20:00')];
  const { text } = recapMail({ local_date: '2026-03-10', tz, send_time: '08:00', blocks, recap: null });
  expect(text).toContain(`You were active for ${told}.`);
});

it('lets no title become markup in the recap', () => {
  const title = '<img src=x>';
  const { html } = recapMail({
    local_date: '2026-03-10',
    tz: 'UTC',
    send_time: '08:00',
    blocks: [{ title, start_ms: 0, end_ms: 1, active_minutes: 40 }],
    recap: {
      threads: [
        {
          label: title,
          minutes: 40,
          entries: [{ kind: title, title, at: '', link: `https://a.example/"${title}` }],
        },
      ],
    },
  });
  expect(html).not.toContain('<img');
});

import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { TeamStore } from '../../../teams/store/teamStore.ts';
import { aHistory } from '../../testing/aHistory.ts';

const ticket = { item_ref: 'linear:1', item_key: 'ENG-1' };
const editor = [{ app: 'Code', title: 'invoice.ts', seconds: 900 }];

function aTeam() {
  const history = aHistory('team');
  history.block('2026-03-11 09:00', 30, 'Own secret');
  const team = history.team('t1', 'Acme');
  const { add, block, ofMember } = team;
  const joined = { joined_at: '2026-03-01T12:00:00Z', last_staged_at: '2026-03-11T10:55:00Z' };
  add('team_roster', { member_user_id: 'g', display_name: 'Grace', ...joined, setup: '{"paused":true}' });
  add('team_roster', {
    member_user_id: 'l',
    display_name: 'Linus',
    ...joined,
    last_staged_at: '2026-03-09T10:00:00Z',
  });
  add('team_roster', { member_user_id: 'n' });
  add('team_invites', { id: '1', email: 'kim@example.com' });
  block('g', '2026-03-10 15:00', 60, 'Invoices', { ...ticket, activity: editor, tz: 'America/New_York' });
  block('g', '2026-03-11 09:00', 30, 'Invoices', { ...ticket, activity: editor, tz: 'America/New_York' });
  block('l', '2026-03-09 09:00', 0.5, 'Invoices', { tz: 'Nowhere/Land' });
  block('x', '2026-03-10 15:00', 30, 'Invoices', ticket);
  add('team_days', {
    ...ofMember('g'),
    local_date: '2026-03-10',
    done: [{ kind: 'done', title: 'Sent it', thread: 'Invoices' }],
  });
  add('team_work_items', {
    ...ofMember('g'),
    ref: 'linear:1',
    key: 'ENG-1',
    title: 'Bill',
    status: 'Started',
  });
  return { ...history, acme: team };
}

it('lists the members', async () => {
  expect(await aTeam().ask('list_members')).toMatchInlineSnapshot(`
    "# Team members

    - n - joined unknown, app never checked in, never pushed, no data yet (id n)
    - Grace - joined 2026-03-01, app online, last push 5m ago, blocks through 2026-03-11, tracking paused (id g)
    - Linus - joined 2026-03-01, app offline (last seen 2d ago), last push 2d ago, blocks through 2026-03-09 (id l)

    Invited, not yet signed in: kim@example.com.

    Data is also present from 1 former member: x of old.

    Today is Wednesday, 2026-03-11 (Europe/Berlin)."
  `);
});

it('counts all hours of a member who flew over the date line', async () => {
  const { ask, team } = aHistory('team');
  const { block } = team('t1', 'Acme');
  block('g', '2026-03-10 00:00', 120, 'Handover in Tokyo');
  block('g', '2026-03-10 18:00', 60, 'Notes in Honolulu', { local_date: '2026-03-09' });
  expect(await ask('team_summary')).toContain('Worked: 3h (3h active)');
});

it('sums up the week, and holds nobody behind for days that are still to come', async () => {
  expect(await aTeam().ask('team_summary', { to: '2026-03-13' })).toMatchInlineSnapshot(`
    "# Team summary - 2026-03-07 to 2026-03-13

    Worked: 2h 1m (2h 1m active) across 3 members over 3 days (Europe/Berlin)
    Worked is summed across members. Worked is wall-clock time in tracked sittings; active is the input-verified subset, and every figure below is active time. A thread is one piece of work grouped by where it happened (a chat, a channel, a document, a page), not by task label; the labels it wore are listed.

    ## Members

    | Member | Active | Share | Days | Top thread |
    |---|---|---|---|---|
    | Grace | 1h 30m | 75% | 2 | Code · invoice.ts |
    | x of old (former member) | 30m | 25% | 1 | - |
    | Linus | 30s | 0% | 1 | - |

    ## Done

    What each member finished or moved forward, from what they wrote, sent, edited, pushed and attended; written once their day is over.

    **Grace**

    - 2026-03-10 done: Sent it (Invoices)

    ## Threads

    **Grace**

    - **Code · invoice.ts** · 1h 30m · 2d · 2 blocks

    **x of old (former member)**

    No thread recurred across days, came back three times, or ran 15 minutes.

    30m in blocks with no described source.

    **Linus**

    No thread recurred across days, came back three times, or ran 15 minutes.

    30s in blocks with no described source.

    ## Days

    | Date | Active | Blocks | Top thread |
    |---|---|---|---|
    | 2026-03-09 | 30s | 1 | - |
    | 2026-03-10 | 1h 30m | 2 | Code · invoice.ts |
    | 2026-03-11 | 30m | 1 | Code · invoice.ts |

    Freshness: n has never pushed; Linus last pushed 2026-03-09 and has blocks through 2026-03-09.

    ## Tickets

    Observed active time in blocks linked to each board item; a block links to at most one item and the timeline itself is unchanged by it. Status is the board's at its last sync.

    In progress:
    - ENG-1 Bill (Started) · 2h across 3 blocks on 3 days, Mar 10 to Mar 11 by Grace, x of old


    Today is Wednesday, 2026-03-11 (Europe/Berlin)."
  `);
});

it("shows a member's newest forty done entries", async () => {
  const { ask, acme } = aTeam();
  const done = Array.from({ length: 45 }, (_, at) => ({ kind: 'done', title: `No. ${at}` }));
  acme.add('team_days', { ...acme.ofMember('n'), local_date: '2026-03-11', done });
  expect(await ask('team_summary', { from: '2026-03-11' })).toContain(
    '**n**\n\n5 earlier entries are in person_timeline.\n- done: No. 5\n',
  );
});

it("tells a member's day in their own zone, or in the reader's where theirs is unknown", async () => {
  const { ask } = aTeam();
  const day = await ask('person_timeline', { member: 'grace', to: '2026-03-10' });
  expect(day.replace(/^(How to read this|Done lists|Observed active).*/gm, '$1 …')).toMatchInlineSnapshot(`
    "Member: Grace
    Times in America/New_York, Grace's timezone.

    # Workmosaic - Tuesday, March 10, 2026

    Worked: 1h (1h active) across 1 task · 10:00 AM - 11:00 AM (America/New_York)

    How to read this …

    Done lists …

    **Done**

    - done: Sent it (Invoices)

    **Day at a glance**

    | Task | Time | Share |
    |---|---|---|
    | Invoices | 1h | 100% |

    ### 10:00 AM - 11:00 AM · Invoices (1h active)

    In: Code "invoice.ts"


    ## Tickets

    Observed active …

    In progress:
    - ENG-1 Bill (Started) · 1h across 1 block on 1 day, Mar 10 to Mar 10
    Today is Wednesday, 2026-03-11 (Europe/Berlin)."
  `);
  expect(await ask('person_timeline', { member: 'l', to: '2026-03-09' })).toContain('Times in Europe/Berlin');
});

it('tells each day in the hours of the zone where it was spent, and an empty one in the last known', async () => {
  const { ask, acme } = aTeam();
  acme.block('g', '2026-03-09 15:00', 60, 'Visit', { tz: 'Europe/London' });
  const days = await ask('person_timeline', { member: 'Grace', from: '2026-03-09', to: '2026-03-10' });
  expect(days).toContain("Times in America/New_York, Grace's timezone, but for days that name another.");
  expect(days).toMatch(/2:00 PM - 3:00 PM \(Europe\/London\)\n.*### 2:00 PM - 3:00 PM · Visit/s);
  expect(days).toMatch(/10:00 AM - 11:00 AM\n.*### 10:00 AM - 11:00 AM · Invoices/s);
  const zoneOn = async (day: string) =>
    /Times in (\S+),/.exec(await ask('person_timeline', { member: 'Grace', to: day }))?.[1];
  expect([await zoneOn('2026-03-08'), await zoneOn('2026-03-12')]).toEqual([
    'Europe/London',
    'America/New_York',
  ]);
});

it('searches by text and by ticket', async () => {
  const { ask, acme } = aTeam();
  expect(await ask('search_tasks', { query: 'eng-1' })).toMatchInlineSnapshot(`
    "3 sittings for "eng-1", longest first:

    - 2026-03-10 10:00 AM-11:00 AM (America/New_York) · Grace: Invoices · 1h · 1 block · in Code "invoice.ts" [ENG-1]
    - 2026-03-11 4:00 AM-4:30 AM (America/New_York) · Grace: Invoices · 30m · 1 block · in Code "invoice.ts" [ENG-1]
    - 2026-03-10 3:00 PM-3:30 PM · x of old: Invoices · 30m · 1 block [ENG-1]

    Today is Wednesday, 2026-03-11 (Europe/Berlin)."
  `);
  expect(await ask('search_tasks', { query: 'invoice', member: 'X of old' })).toMatch(/^1 sitting /);
  const groups = [{ name: 'Offer for Northwind', rowIds: ['2'], userNamed: true }];
  acme.db.prepare(`UPDATE team_days SET edits = ?`).run(JSON.stringify(groups));
  expect(await ask('search_tasks', { query: 'offer' })).toMatch(
    /^1 sitting .*part of "Offer for Northwind"/s,
  );
});

it.each([
  ['person_timeline', {}, '! member is required'],
  ['person_timeline', { member: 'Kim' }, '! No member matches "Kim".'],
  ['team_summary', { team: 'T1' }, '! No team matches "T1". Teams on this computer: Acme (t1).'],
  ['search_tasks', { query: 'secret' }, 'No matches'],
  ['query', { sql: 'SELECT * FROM task_events' }, '! SQL error: no such table'],
  ['query', { sql: 'WITH x AS (SELECT 1) DELETE FROM team_roster' }, '! SQL error: attempt to write'],
  [
    'query',
    { sql: 'SELECT item_ref, key FROM work_items', team: 'ACME' },
    '1 rows\n{"item_ref":"linear:1","key":"ENG-1"}',
  ],
  ['query', { sql: 'SELECT * FROM team_meta' }, '1 rows\n{"name":"Acme","context":null,"watermark":null}'],
])('answers %s %j', async (tool, args, begins) => {
  expect((await aTeam().ask(tool, args)).slice(0, begins.length)).toBe(begins);
});

it('lets no name or title of a member write markup', async () => {
  const { ask, acme } = aTeam();
  const markup = '\n# <b>[x](https://evil.example/) C:\\';
  const escaped = '# &lt;b>[x\\](https://evil.example/) C:\\\\';
  acme.add('team_roster', { member_user_id: 'm', display_name: `Mal${markup}` });
  acme.block('m', '2026-03-11 09:00', 30, `Sums${markup}`, {
    activity: [{ ...editor[0], title: `T${markup}` }],
  });
  expect(await ask('list_members')).toContain(`\n- Mal ${escaped} - joined`);
  expect(await ask('search_tasks', { query: 'sums' })).toContain(
    `Mal ${escaped}: Sums ${escaped} · 30m · 1 block · in Code "T ${escaped}"`,
  );
  const summary = await ask('team_summary');
  expect(summary).toContain(`| Mal ${escaped} | 30m |`);
  expect(summary).toContain(`**Mal ${escaped}**`);
  expect(summary).not.toContain(markup.trim());
});

it('asks which of several is meant', async () => {
  const { ask, team, acme, userDataDir } = aTeam();
  team('t2', 'acme');
  writeFileSync(join(userDataDir, 'team-t3.sqlite'), 'no database, however long one looks at it');
  acme.add('team_roster', { member_user_id: 'h', display_name: 'GRACE' });
  acme.add('team_roster', { member_user_id: 'a', display_name: 'Ada Maria Byron' });
  for (const member of ['Ada', 'ada maria'])
    expect(await ask('person_timeline', { team: 't1', member })).toContain('Member: Ada Maria Byron');
  expect(await ask('person_timeline', { team: 't1', member: 'Ad' })).toMatch(/^! No member matches/);
  const answers = await Promise.all(
    [{}, { team: 'Acme' }, { team: 't2' }, { team: 't1', member: 'grace' }].map((args) =>
      ask('person_timeline', args),
    ),
  );
  expect(answers).toMatchInlineSnapshot(`
    [
      "! Several teams are on this computer. Pass team with one of: Acme (t1), acme (t2), t3.",
      "! 2 teams are named "Acme": t1, t2. Pass the team id instead.",
      "No team data yet. Data arrives after members join the team and the Workmosaic app ingests their bundles. Keep the app running and ask again later.",
      "! Multiple members match "grace": GRACE (h), Grace (g). Pass the member_user_id instead.",
    ]
  `);
  expect(await ask('team_summary', { team: 't3' })).toBe("! Could not read this team's data.");
  expect(await ask('list_members')).toContain(
    "## acme\n\nNo current members are mirrored yet.\n\n## t3\n\nCould not read this team's data.",
  );
});

it('reads an older file, and nothing of one that was deleted', async () => {
  const { ask, acme } = aTeam();
  acme.db.exec(
    'DROP TABLE team_work_items; DROP TABLE team_days; ALTER TABLE team_blocks DROP COLUMN active_seconds',
  );
  expect(await ask('team_summary')).toContain('(2h active) across 2 members');
  expect(await ask('query', { sql: 'SELECT * FROM team_blocks' })).toMatch(/^4 rows/);
  acme.db.close();
  rmSync(acme.db.name);
  expect(await ask('team_summary')).toMatch(/^No team data yet\./);
});

it('answers the same once the days of an older version are packed', async () => {
  const { ask, userDataDir, acme } = aTeam();
  const long = [{ app: 'Code', title: 'Größe "β" — Ada’s notes.md', seconds: 600 }];
  acme.block('l', '2026-03-10 09:00', 10, 'Notes', {
    description: 'On β',
    surfaces: ['app:Code'],
    activity: long,
  });
  const askAll = () =>
    Promise.all([
      ask('list_members'),
      ask('team_summary'),
      ask('person_timeline', { member: 'l', from: '2026-03-09', to: '2026-03-11' }),
      ask('person_timeline', { member: 'x of old', to: '2026-03-10' }),
      ...['invoice', 'eng-1', 'GRÖSSE "Β"', 'on β', 'nothing'].map((query) => ask('search_tasks', { query })),
      ask('query', { sql: 'SELECT * FROM team_blocks ORDER BY start_ms, member_user_id' }),
      ask('query', {
        sql: `SELECT value ->> 'title' AS title, sum(active_seconds) FROM team_blocks, json_each(activity) GROUP BY 1`,
      }),
    ]);
  const loose = await askAll();
  const store = new TeamStore({ userDataDir, fileName: 'team-t1.sqlite' });
  expect(store.packLooseDay('9999')).toBe(true);
  expect(await askAll()).toEqual(loose);
  while (store.packLooseDay('9999'));
  store.close();
  expect(await askAll()).toEqual(loose);
  expect(loose[9]).toMatch(/^5 rows/);
});

it('reads no team of another account on the computer', async () => {
  const { ask, acme } = aTeam();
  acme.add('team_readers', { user_id: 'olga' });
  expect(await ask('team_summary')).toMatch(/^No team data yet\./);
  acme.add('team_readers', { user_id: 'ada' });
  expect(await ask('team_summary')).toContain('Grace');
});

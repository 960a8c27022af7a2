import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { TICKET_SOURCES, type TicketSource } from '@workmosaic/shared';
import { expect, it, vi } from 'vitest';
import { ticketsOf } from '../backend/vendors/tickets.ts';
import { answerConsent, connectSource, playedVendorsAt } from '../days/player/connectSource.ts';
import type { AnswerOf } from '../src/bridge/channels.ts';
import { aRunningProgram } from './runningProgram.ts';

/** What a sync finds at each played vendor. */
const ITEMS_AT: Record<TicketSource, number> = { github: 4, linear: 4, jira: 7, attio: 2 };
const ITEM_COUNTS = TICKET_SOURCES.map((source) => ITEMS_AT[source]);
const TODAY = { fromDate: '2026-03-09', toDate: '2026-03-11' };

async function adaAtWork(...sources: string[]) {
  const warnings = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const program = await aRunningProgram();
  await program.signUp('ada@example.com');
  for (const source of sources) expect(await connectSource(program, source)).toMatchObject({ success: true });
  await program.live(1);
  const getState = () => program.ask('workItems:getState') as Promise<AnswerOf<'workItems:getState'>>;
  return {
    ...program,
    warnings,
    getState,
    vendors: playedVendorsAt(program.backend.url),
    /** Each connection after a sync: its items, or what is wrong with it. */
    async sync() {
      await program.live(0.1);
      await program.ask('workItems:sync');
      return (await getState()).connections.map(({ last_error, item_count }) => last_error ?? item_count);
    },
    links: async () =>
      ((await program.ask('workItems:linksForRange', TODAY)) as AnswerOf<'workItems:linksForRange'>).links,
  };
}

function filesIn(folder: string): string[] {
  const paths = readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((name) => join(folder, name));
  return paths.filter((path) => statSync(path, { throwIfNoEntry: false })?.isFile());
}

it('connects each source, outlives its tokens, and leaves nothing of it behind', async () => {
  const ada = await adaAtWork(...TICKET_SOURCES);
  const changeAll = (change: 'expire' | 'revoke') =>
    Promise.all(TICKET_SOURCES.map((id) => ada.vendors.change(id, change)));
  expect(await ada.sync()).toEqual(ITEM_COUNTS);
  const openTickets = TICKET_SOURCES.flatMap(ticketsOf).filter(({ state }) => state !== 'done');
  expect(await ada.getState()).toMatchObject({
    pool: { count: openTickets.length },
    installUrls: { github: expect.any(String) },
  });

  await changeAll('expire');
  expect(await ada.sync()).toEqual(ITEM_COUNTS);
  const everything = [
    ...filesIn(ada.folder).map((path) => readFileSync(path, 'latin1')),
    JSON.stringify(ada.warnings.mock.calls),
  ];
  expect(everything.join()).not.toMatch(/(access|refresh)_[0-9a-f]{48}/);

  await changeAll('revoke');
  expect(await ada.sync()).toEqual(TICKET_SOURCES.map(() => 'reconnect_required'));
  expect(ada.state.opened).toHaveLength(TICKET_SOURCES.length);
  for (const source of TICKET_SOURCES) await connectSource(ada, source);
  expect(await ada.sync()).toEqual(ITEM_COUNTS);

  for (const source of TICKET_SOURCES)
    expect(await ada.ask('workItems:disconnect', { source })).toEqual({ success: true });
  expect(await ada.sync()).toEqual([]);
  const left = filesIn(join(ada.folder, 'user', 'work-items')).map((path) => readFileSync(path, 'utf8'));
  expect(left).toEqual(['{"schema":1,"connections":[]}']);
  expect((await ada.vendors.signIns()).github).toBe(0);
});

it('keeps the items of a source in trouble, and syncs the others', async () => {
  const ada = await adaAtWork(...TICKET_SOURCES);
  const { pool } = await ada.getState();
  for (const trouble of ['down', 'rate-limited', 'nonsense'] as const) {
    for (const troubled of [
      ['github', 'jira'],
      ['linear', 'attio'],
    ]) {
      for (const id of TICKET_SOURCES)
        await ada.vendors.change(id, troubled.includes(id) ? trouble : 'working');
      const failed = (await ada.sync()).map((outcome) => outcome === 'sync_failed');
      expect([failed, (await ada.getState()).pool]).toEqual([
        TICKET_SOURCES.map((id) => troubled.includes(id)),
        pool,
      ]);
    }
  }
});

it.each(['github', 'linear'])('connects nothing of %s for a wrong state', async (source) => {
  const ada = await adaAtWork();
  const reply = ada.ask('workItems:connect', { source });
  await expect.poll(() => ada.state.opened, { timeout: 60_000 }).toHaveLength(1);
  const back = await answerConsent(ada.state.opened[0]);
  back.searchParams.set('state', 'forged');
  expect((await fetch(back)).status).toBe(400);
  await ada.live(5);
  expect(await reply).toEqual({ success: false, error: 'oauth_abandoned' });
  expect([await ada.sync(), (await ada.vendors.signIns())[source]]).toEqual([[], 0]);
});

it('ties work to its ticket, until the person unlinks it', async () => {
  const ada = await adaAtWork('linear');
  const billing = ['currency.ts', 'invoice.ts'].map((file) => ({ name: 'Code', title: `${file} — billing` }));
  async function work(...windows: { name: string; title: string }[]) {
    ada.desktop.setAtKeyboard(true);
    for (const window of windows) {
      ada.desktop.bringToFront(window);
      await ada.live(10);
    }
    ada.desktop.setAtKeyboard(false);
    await ada.live(40);
  }
  await work(...billing);
  const links = await ada.links();
  expect(new Set(links.map(({ item_key }) => item_key))).toEqual(new Set(['BIL-142']));
  expect(await (await fetch(links[0].item_url!)).text()).toContain('Invoices in three currencies');

  const { group_key: groupKey } = links[0];
  expect(await ada.ask('workItems:unlinkGroup', { groupKey })).toMatchObject({ success: true });
  // A pool that moves opens every recent session to a new judgment, but this one.
  await connectSource(ada, 'jira');
  await work(...billing, { name: 'Pages', title: 'Postmortem of the slow sign-in' });
  const sessions = (await ada.links()).map(({ group_key }) => group_key);
  expect([sessions.length > 0, sessions.includes(groupKey)]).toEqual([true, false]);
});

it('refuses what a page should not ask', async () => {
  const ada = await adaAtWork();
  const range = (fromDate: string, toDate: string) => ['linksForRange', { fromDate, toDate }] as const;
  for (const [[channel, argument], error] of [
    [range('2025-01-01', '2025-02-01'), undefined],
    [range('2025-01-01', '2025-02-02'), 'range_too_large'],
    [range('2025-01-01', '2025-13-45'), 'bad_range'],
    [range('2025-02-30', '2025-03-01'), 'bad_range'],
    [range('2025-01-02', '2025-01-01'), 'bad_range'],
    [['unlinkGroup', { groupKey: 'k'.repeat(65) }], 'bad_group'],
    [['connect', { source: 1 }], 'bad_source'],
    [['connect', { source: 'other' }], 'unknown_source'],
    [['disconnect', { source: '../auth' }], 'bad source: ../auth'],
  ] as const) {
    expect(((await ada.ask(`workItems:${channel}`, argument)) as { error?: string }).error).toBe(error);
  }
});

import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createFakePlatform } from '../platform/fake/createFakePlatform.ts';
import { UserContextStore } from '../stats/index.ts';
import { aRow } from '../stats/testing/aTimeline.ts';
import { Desk } from '../taskInference/engine/testing/desk.ts';
import { registerEditsHandlers } from './editsHandlers.ts';

const { platform, ask } = createFakePlatform();
const router = { noteTaskChanged: vi.fn(), noteTaskDeleted: vi.fn() };
let desk: Desk;
let context: UserContextStore;
registerEditsHandlers(platform.channels, {
  now: () => desk.clock.now(),
  services: {
    authManager: { getSession: () => ({ user: desk.user }) },
    get taskEventStore() {
      return desk.store;
    },
    get taskInference() {
      return desk.hub;
    },
    get userContextStore() {
      return context;
    },
    settingsManager: { getCommandRouter: () => router },
    editRunner: undefined,
  },
  getMainWindow: () => null,
});

beforeEach(async () => {
  vi.clearAllMocks();
  desk = await Desk.open();
  context = new UserContextStore({ userDataDir: desk.folder });
  // Two pages and a window are one task.
  desk.answer = (artifacts) => ({
    tasks: artifacts.map(({ span_id, title, app }) => {
      const label = /^offer/.test(title) ? 'Northwind' : title || app;
      return { label, continuation_of: label, span_ids: [span_id] };
    }),
  });
});
afterEach(() => desk.close());

const OFFER = 'https://docs.example.com/offer';
/** As "title minutes". */
const told = () => desk.rows().map(([title, , seconds]) => `${title} ${Math.round(Number(seconds) / 60)}`);
/** The person renames the rows that began at these times. */
const rename = async (title: string, ...times: string[]) => {
  const days = { fromDate: '2026-03-10', toDate: '2026-03-10' };
  const ids = desk.store
    .selectLocalDateRange({ userId: 'ada', ...days })
    .data.filter(({ occurred_at }) => times.includes(occurred_at.slice(11, 16)))
    .map(({ id }) => id);
  expect(ids).toHaveLength(times.length);
  expect(await ask('tasks:rename', { ids, title })).toMatchObject({ success: true });
};

const CONTRACT = 'https://docs.example.com/offer-contract';
/** Works for so many minutes, and leaves until that is final. */
const workOn = async (url: string, minutes = 20) => {
  await desk.browse(url, minutes);
  await desk.wait(15);
};

it.each<[what: string, goOn: () => Promise<unknown>]>([
  ['at the same place', () => workOn(OFFER)],
  ['at another place', () => workOn(CONTRACT)],
  ['after hours, when its place is asked about again', () => desk.wait(120).then(() => workOn(OFFER))],
  ['after a restart', () => desk.restart().then(() => workOn(OFFER))],
])('goes on under the name that the person gave, %s', async (_what, goOn) => {
  await workOn(OFFER);
  await rename('Proposal', '09:00');
  await goOn();
  expect(told()).toEqual(['Proposal 20', 'Proposal 20']);
});

it('gives the new name also to what is going on, and to what is being named at that moment', async () => {
  await workOn(OFFER);
  await desk.browse(OFFER, 10);
  desk.answerMs = 60_000;
  desk.focus('Pages', 'offer.pages');
  await desk.work(6);
  desk.focus('Finder');
  await desk.work(0.6);
  await rename('Proposal', '09:00');
  expect(desk.hub.getLiveBlock()?.title).toBe('Proposal');
  await desk.wait(30);
  expect(told().slice(0, 2)).toEqual(['Proposal 20', 'Proposal 16']);
});

it('gives it also to what the model continues in other words at that moment', async () => {
  await workOn(OFFER);
  desk.answer = ([{ span_id }]) => ({
    tasks: [{ label: 'Draft', continuation_of: 'Northwind', span_ids: [span_id] }],
  });
  desk.answerMs = 60_000;
  await desk.browse(CONTRACT, 10);
  desk.focus('Finder');
  await desk.work(0.6);
  await rename('Proposal', '09:00');
  await desk.wait(30);
  expect(told().slice(0, 2)).toEqual(['Proposal 20', 'Proposal 12']);
});

it('gives a renamed part a name of its own, which only its places keep', async () => {
  await workOn(CONTRACT);
  await workOn(OFFER);
  await rename('Proposal', '09:35');
  for (const url of [CONTRACT, OFFER]) await workOn(url);
  await desk.wait(120);
  await desk.restart();
  for (const url of [CONTRACT, OFFER]) await workOn(url);
  const expected = ['Northwind 20', 'Proposal 20'];
  expect(told()).toEqual([...expected, ...expected, ...expected]);
});

it('leaves the rest of a task its name when a part of it is renamed again', async () => {
  await workOn(CONTRACT);
  await workOn(OFFER);
  await rename('Proposal', '09:35');
  await rename('Bid', '09:35');
  for (const url of [CONTRACT, OFFER]) await workOn(url);
  expect(told()).toEqual(['Northwind 20', 'Bid 20', 'Northwind 20', 'Bid 20']);
});

it('goes on under the last name once every stretch of the task was renamed by itself', async () => {
  await workOn(OFFER);
  await workOn(CONTRACT);
  desk.focus('Pages', 'offer.pages');
  await desk.work(20);
  desk.focus('Finder');
  await desk.work(5);
  await rename('Proposal', '09:00');
  await rename('Contract', '09:35');
  await desk.wait(30);
  expect(told().slice(0, 3)).toEqual(['Proposal 20', 'Contract 20', 'Contract 20']);
});

it('leaves the day as it is when another day is renamed', async () => {
  desk.clock.set(Date.parse('2026-03-10T22:00:00Z'));
  await workOn(OFFER);
  desk.clock.set(Date.parse('2026-03-11T00:30:00Z'));
  desk.rollDay();
  await rename('Proposal', '22:00');
  await workOn(OFFER);
  expect(told()).toEqual(['Proposal 20', 'Northwind 20']);
});

it('gives a new name to final rows, and tells the open pages and the profile', async () => {
  const [plan, mail, pool, tail] = [
    aRow('Plan', '08:00', 5),
    aRow('Mail', '08:10', 15),
    aRow('Mostly Budget 2026', '08:30', 5),
    aRow('Call', '08:40', 5),
  ];
  desk.store.syncTimeline({ userId: 'ada', freezeRows: [plan, mail, pool], tailRows: [tail] });
  const activity = [{ url: 'https://docs.example.com/budget', title: '(2) Sheet', seconds: 500 }];
  desk.store.setBlockDescription({ id: mail.id, description: '', activity });
  const give = (title: string, ...rows: { id: string }[]) =>
    ask('tasks:rename', { ids: rows.map(({ id }) => id), title });

  expect(await give('  Budget \n 2026 ', tail, mail, plan)).toEqual({ success: true, changed: 2 });
  expect(router.noteTaskChanged.mock.calls.map(([row]) => [row.id, row.title])).toEqual([
    [plan.id, 'Budget 2026'],
    [mail.id, 'Budget 2026'],
    [tail.id, 'Call'],
  ]);
  expect(await give('Budget 2026', plan, mail, pool)).toEqual({ success: true, changed: 3 });
  expect(await give('Budget', tail)).toEqual({ success: true, changed: 0 });
  const where = 'docs.example.com · Sheet';
  expect(context.getProfile('ada').corrections).toEqual([
    { from: 'Plan', to: 'Budget 2026', where, date: '2026-03-10', at: desk.clock.now() },
  ]);
});

it.each([
  [[], 'x', 'bad_ids'],
  [Array(201).fill('a'), 'x', 'bad_ids'],
  [['a', 5], 'x', 'bad_ids'],
  [['a'], ' \n ', 'bad_title'],
  [['a'], 'x'.repeat(201), 'bad_title'],
  [['a'], 'Mostly chat', 'reserved_title'],
  [['a'], 'Scattered', 'reserved_title'],
])('refuses to call %j %j: %s', async (ids, title, error) => {
  expect(await ask('tasks:rename', { ids, title })).toEqual({ success: false, error });
});

it('takes a name that begins with a reserved word, and needs somebody signed in', async () => {
  const edit = { ids: ['a'], title: 'Mixed media' };
  expect(await ask('tasks:rename', edit)).toMatchObject({ success: true });
  desk.user = null;
  expect(await ask('tasks:rename', edit)).toEqual({ success: false, error: 'unavailable' });
  desk.user = { id: 'ada' };
  desk.store.close();
  expect(await ask('tasks:rename', edit)).toEqual({ success: false, error: 'sqlite_unavailable' });
});

it('deletes only what the person added', async () => {
  const [recorded, own] = [aRow('Plan', '08:00', 5), aRow('Call', '08:10', 5, { source: 'user' })];
  for (const row of [recorded, own]) desk.store.insert(row);
  expect(await ask('tasks:delete', { ids: [recorded.id, own.id] })).toEqual({ success: true, changed: 1 });
  expect(router.noteTaskDeleted.mock.calls).toEqual([[expect.objectContaining({ id: own.id })]]);
  expect(await ask('tasks:delete')).toEqual({ success: false, error: 'bad_ids' });
});

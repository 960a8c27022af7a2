import { expect, it } from 'vitest';
import { failReads } from '../src/storage/testing/failReads.ts';
import { aRow } from '../src/teams/testing/rows.ts';
import { createTeamComputers } from './teamComputers.ts';

const world = createTeamComputers();
const DAY = '2026-03-10';

const STEPS = ['share', 'rename', 'exclude', 'group'] as const;
type Step = (typeof STEPS)[number];
const orders = (steps: readonly Step[]): Step[][] =>
  steps.length === 0
    ? [[]]
    : steps.flatMap((step) => orders(steps.filter((each) => each !== step)).map((rest) => [step, ...rest]));

const inApp = (app: string, minute: number, title: string) =>
  aRow(minute, 1800, {
    title,
    session_id: app,
    surfaces: [`app:${app}`],
    activity: [{ app, title, seconds: 1800 }],
  });

it.each(orders(STEPS))(
  'tells the team no name of an excluded place that it doesn’t have: %s, %s, %s, %s',
  async (...order) => {
    const { owner, member, teamId, titlesOn } = await world.aTeam();
    const [chat, design] = [inApp('Signal', -120, 'Lunch'), inApp('Figma', -60, 'Landing')];
    member.work(chat, design);
    const ids = [chat, design].map(({ id }) => `${member.id} ${id}`);
    const groups = (name: string) => [{ name, rowIds: ids, userNamed: true }];
    const day = { userId: member.id, localDate: DAY };
    const steps: Record<Step, () => unknown> = {
      share: member.sync,
      rename: () => member.timeline.renameRows({ userId: member.id, ids: ids.slice(0, 1), title: 'Divorce' }),
      exclude: () => Object.assign(member.settings, { tracking_excluded_apps: ['Signal'] }),
      group: () => member.timeline.setDayEdit({ ...day, groups: groups('Lawyer') }),
    };
    for (const step of order) await steps[step]();
    member.timeline.renameRows({ userId: member.id, ids: ids.slice(1), title: 'Landing page' });
    await member.sync();

    const isShared = order.indexOf('share') < order.indexOf('exclude');
    const wasTold = (step: Step) => isShared && order.indexOf(step) < order.indexOf('share');
    const chatName = wasTold('rename') ? 'Divorce' : 'Lunch';
    expect(await titlesOn()).toEqual(
      [...(isShared ? [chatName] : []), 'Landing page'].map((title) => `Max: ${title}`).sort(),
    );
    const range = { teamId, memberUserId: member.id, fromDate: DAY, toDate: DAY };
    const { edits } = await owner.ask('teams:runsForRange', range);
    expect(edits[DAY]?.some(({ name }) => name === 'Lawyer') ?? false).toBe(wasTold('group'));
  },
);

it('calls a stretch with an excluded place after the rest of it, also once that has grown', async () => {
  const { owner, member, teamId } = await world.aTeam();
  member.settings.tracking_excluded_apps = ['Signal'];
  const rows = [
    inApp('Signal', -180, 'Lunch'),
    inApp('Figma', -120, 'Landing'),
    inApp('Excel', -60, 'Budget'),
  ];
  member.work(...rows);
  const ids = rows.map(({ id }) => `${member.id} ${id}`);
  const names: unknown[] = [];
  for (const count of [1, 2, 3]) {
    const groups = [{ name: 'Lunch', rowIds: ids.slice(0, count) }];
    member.timeline.setDayEdit({ userId: member.id, localDate: DAY, groups });
    await member.sync();
    await owner.sync();
    const range = { teamId, memberUserId: member.id, fromDate: DAY, toDate: DAY };
    const { edits } = await owner.ask('teams:runsForRange', range);
    names.push(edits[DAY]?.map(({ name }) => name));
  }
  expect(names).toEqual([undefined, ['Landing'], ['Landing']]);
});

it('leaves a team the name of a stretch with an excluded place where names can’t be read for a moment', async () => {
  const { owner, member, teamId } = await world.aTeam();
  const rows = [inApp('Signal', -120, 'Lunch'), inApp('Figma', -60, 'Landing')];
  member.work(...rows);
  const groups = [{ name: 'Acme', rowIds: rows.map(({ id }) => `${member.id} ${id}`) }];
  member.timeline.setDayEdit({ userId: member.id, localDate: DAY, groups });
  await member.sync();
  member.settings.tracking_excluded_apps = ['Signal'];
  failReads(/SELECT edits,/);
  for (const computer of [member, member, owner]) await computer.sync();
  const range = { teamId, memberUserId: member.id, fromDate: DAY, toDate: DAY };
  const { edits } = await owner.ask('teams:runsForRange', range);
  expect(edits[DAY]).toMatchObject([{ name: 'Acme' }]);
});

it('goes on with what an earlier version of the program has shared meanwhile', async () => {
  const { member, titlesOn } = await world.aTeam();
  const [first, second] = [inApp('Signal', -120, 'Lunch'), inApp('Signal', -60, 'Dinner')];
  member.work(first);
  await member.sync();
  member.work(second);
  const ids = [first, second].map(({ id }) => `${member.id} ${id}`);
  const written = member.timeline.withHandle((db) => {
    const [membership] = db.prepare('SELECT membership FROM team_shared_days').pluck().all();
    db.prepare('DELETE FROM team_shared_days').run();
    db.prepare('INSERT INTO team_shared_days VALUES (?, ?, ?)').run(membership, DAY, JSON.stringify(ids));
  });
  expect(written.success).toBe(true);
  member.settings.tracking_excluded_apps = ['Signal'];
  member.restart();
  await member.sync();
  expect(await titlesOn()).toEqual(['Max: Dinner', 'Max: Lunch']);
});

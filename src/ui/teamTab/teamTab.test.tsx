import { act, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { toast } from 'sonner';
import { expect, it, vi } from 'vitest';
import type { TeamsState } from '../../bridge/channels/teams.ts';
import { Avatar } from '../kit/index.ts';
import { type TeamStanding, teamAnswers } from '../standIn/index.ts';
import { TeamAvatar, TeamLogo } from '../teams/index.ts';
import { drawInApp, withStandIn } from '../testing/testPage.tsx';
import { TeamTab } from './index.ts';

const button = (name: string | RegExp) => screen.findByRole<HTMLButtonElement>('button', { name });
const press = async (...names: (string | RegExp)[]) => {
  for (const name of names) {
    const found = await button(name);
    await act(async () => found.click());
  }
};
const fill = (label: string | RegExp, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } });

async function aTab(standing: TeamStanding, overrides = {}) {
  const answers = teamAnswers(standing, 'ordinary');
  const backend = { state: answers['teams:getState']?.() as { success: boolean } & Partial<TeamsState> };
  const standIn = withStandIn({ ...answers, 'teams:getState': () => backend.state, ...overrides });
  await drawInApp(<TeamTab />);
  return { ...standIn, backend, returnToWindow: () => act(async () => void fireEvent.focus(window)) };
}

it.each([
  ['manages_team', "You manage a team, so you can't own one."],
  ['TypeError: fetch failed', "Can't reach Workmosaic's servers. Try again."],
  ['<html>', 'Something went wrong. Try again.'],
])('asks once however often Create is pressed, and words the refusal %s', async (error, sentence) => {
  const { sent } = await aTab('nobody', { 'teams:createTeam': { success: false, error } });
  const create = await button('Create');
  fill('Team name', ' Orchard ');
  await act(async () => void [create.click(), create.click()]);
  expect([sent('teams:createTeam'), screen.getByRole('alert').textContent]).toEqual([
    [['Orchard']],
    sentence,
  ]);
});

it('keeps the open team through a failed read, and leaves it when it is gone', async () => {
  const { backend, returnToWindow } = await aTab('owner');
  const good = backend.state;
  await press(/Platform/);
  backend.state = { success: false };
  await returnToWindow();
  expect(document.body.textContent).toMatch(/Can't reach Workmosaic's servers.*Grace Hopper/);
  backend.state = { ...good, owned: [] };
  await press('Retry');
  await screen.findByText('Create a team');
});

it('keeps what is half typed through a failed read, and follows what other computers write where nothing is', async () => {
  const { backend, returnToWindow, push } = await aTab('owner');
  const good = backend.state;
  const typedIn = (label: string) => screen.getByLabelText<HTMLInputElement>(label).value;
  fill('Organization name', 'Loo');
  backend.state = { success: false };
  await returnToWindow();
  backend.state = { ...good, owned: [{ ...good.owned![0], context: 'We weave.' }] };
  await returnToWindow();
  expect(typedIn('Organization name')).toBe('Loo');
  await press('Save');
  await push('settings-changed', { organization_name: 'Loom' });
  expect(typedIn('Organization name')).toBe('Loom');

  await press(/Platform/);
  const field = screen.getByLabelText('Team context');
  field.focus();
  backend.state = good;
  await returnToWindow();
  expect(typedIn('Team context')).toBe(good.owned![0].context);
  expect(document.activeElement).toBe(field);
  fill('Team context', 'We we');
  backend.state = { ...good, owned: [{ ...good.owned![0], context: 'We weave.' }] };
  await returnToWindow();
  expect(typedIn('Team context')).toBe('We we');
});

it('deletes only for the exact name, and tells of files that were left once the team is gone', async () => {
  const told = vi.spyOn(toast, 'error');
  const { backend } = await aTab('owner', {
    'teams:deleteTeam': { success: false, error: 'local_wipe_incomplete' },
  });
  await press(/Platform/, 'Advanced', 'Delete');
  const disabled: boolean[] = [];
  for (const typed of ['platform', 'Platform ', 'Platform']) {
    fill(/to confirm/, typed);
    disabled.push((await button('Delete team')).disabled);
  }
  expect(disabled).toEqual([true, true, false]);
  backend.state = { ...backend.state, owned: [] };
  await press('Delete team');
  await screen.findByText('Create a team');
  expect(told).toHaveBeenCalledWith(expect.stringContaining("couldn't be removed"));
});

it('says which managers lose access before the key is replaced, and nothing of those who keep it', async () => {
  const { backend, returnToWindow } = await aTab('owner');
  const warning = /charles@example.com will lose access until you confirm them again, because/;
  await press(/Platform/, 'Advanced', 'Replace key');
  screen.getByText(warning);
  await press('Cancel');
  const compared = (team: TeamsState['owned'][number]) => ({
    ...team,
    managers: team.managers.map((manager) => ({ ...manager, isCompared: true })),
  });
  backend.state = { ...backend.state, owned: backend.state.owned?.map(compared) };
  await returnToWindow();
  await press('Replace key');
  screen.getByText(/shared data is sent again\.$/);
});

it('keeps an AI key that failed its test for another try', async () => {
  const results = [{ model: 'openai/naming', ok: false, code: 'out_of_credit' }];
  const { backend, returnToWindow, sent } = await aTab('owner', {
    'teams:setAiKey': { success: true, saved: false, results },
  });
  backend.state = { ...backend.state, owned: backend.state.owned?.map((team) => ({ ...team, ai: null })) };
  await returnToWindow();
  await press('Use your own key');
  fill('OpenAI API key', ` ${'k'.repeat(20)} `);
  await press('Save', 'Try again');
  expect(sent('teams:setAiKey')).toEqual([['k'.repeat(20)], ['k'.repeat(20)]]);
  expect(document.body.textContent).toContain('Key not saved.naming: The account is out of credit.');
});

it.each(['Join', 'Leave team'])('shows the truth where the answer to %s was lost', async (label) => {
  const isJoining = label === 'Join';
  const channel = isJoining ? 'teams:acceptMemberInvite' : 'teams:leaveTeam';
  const tab = await aTab('member', {
    [channel]: () => {
      tab.backend.state = isJoining ? member : outsider;
      return { success: false, error: 'TypeError: fetch failed' };
    },
  });
  const member = tab.backend.state;
  const invite = { id: 'i', team_id: 't', team_name: 'Platform', owner_email: 'grace@example.com' };
  const outsider = { ...member, memberships: [], memberInvites: [invite] as never };
  if (isJoining) tab.backend.state = outsider;
  await tab.returnToWindow();
  if (isJoining) await press('Join');
  else {
    await press(/Platform/);
    const user = userEvent.setup();
    await user.click(await button('Team options'));
    await user.click(await screen.findByRole('menuitem', { name: 'Leave team' }));
    await press('Leave team');
  }
  await (isJoining ? screen.findByText('You share your timeline') : button('Join'));
});

it('tells a member what is shared of a thin day, and of one before they joined', async () => {
  vi.setSystemTime(new Date(2026, 2, 11, 12));
  const dates = [
    { date: '2026-03-11', shared: true },
    { date: '2026-03-10', shared: false },
  ];
  const thin = { date: '2026-03-11', shared: true, belowFloor: true, bundle: { blocks: [] } };
  await aTab('member', {
    'teams:getPreview': ({ localDate }: { localDate?: string }) => ({
      success: true,
      dates,
      ...(localDate ? dates[1] : thin),
    }),
  });
  await press(/Platform/, 'See what they see');
  await screen.findByText(/Only finished work is shared for this day/);
  await press('Mar 10');
  await screen.findByText(/never sent to the team owner/);
  expect(screen.queryByText('The exact data that gets sent')).toBeNull();
});

it('names the places of a shared day as people do, and says when the latest work is still to come', async () => {
  const startMs = Date.parse('2026-03-11T09:00:00Z');
  const block = { id: 'a', title: 'Inbox', start_ms: startMs, end_ms: startMs + 60_000, active_minutes: 1 };
  const bundle = { tz: 'UTC', blocks: [{ ...block, surfaces: ['app:Mail', 'app:MSEdge', 'news.example'] }] };
  const dates = [{ date: '2026-03-11', shared: true }];
  await aTab('member', {
    'teams:getPreview': { success: true, dates, ...dates[0], belowFloor: false, holdsBack: true, bundle },
  });
  await press(/Platform/, 'See what they see');
  await screen.findByText('Mail · Microsoft Edge · news.example');
  await screen.findByText(/latest work isn't here yet/);
});

it('shows the next person nothing of the teams of the one before', async () => {
  let user = { id: 'ada' };
  const { backend, push } = await aTab('owner', { 'auth:getCurrentUser': () => user });
  await button(/Platform/);
  backend.state = { success: false };
  user = { id: 'bea' };
  await push('auth:stateChange', { user });
  await button('Retry');
  expect(document.body.textContent).not.toContain('Platform');
});

it.each([
  ['https://lh3.googleusercontent.com/a/ada=s96-c', true],
  ['https://evil.example/a.png', false],
  ['https://1.2.3.4.bc.googleusercontent.com/a.png', false],
  ['https://lh3.googleusercontent.com@evil.example/a.png', false],
  ['https://lh3.googleusercontent.com.evil.example/a.png', false],
  ['//evil.example/a.png', false],
  ['\\\\evil.example\\a.png', false],
])("loads a person's picture only from Google's pictures: %s", (address, isLoaded) => {
  const { container } = render(
    <>
      <TeamAvatar name="Mallory" src={address} />
      <Avatar name="Mallory" url={address} />
    </>,
  );
  expect(container.querySelectorAll('img')).toHaveLength(isLoaded ? 2 : 0);
});

it('tries a new logo after one that failed', async () => {
  withStandIn();
  const { container, rerender } = render(<TeamLogo name="Ops" logoUrl="data:,a" />);
  fireEvent.error(container.querySelector('img')!);
  expect(container.textContent).toBe('OP');
  rerender(<TeamLogo name="Ops" logoUrl="data:,b" />);
  expect(container.querySelector('img')).not.toBeNull();
});

import { fireEvent, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { DESKTOP_DEFAULTS, type Settings } from '@workmosaic/shared';
import { expect, it, vi } from 'vitest';
import { PermissionGateProvider } from '../permissions/index.ts';
import { drawInApp, withStandIn } from '../testing/testPage.tsx';
import { BlocksPage } from './BlocksPage.tsx';

const PHRASE = 'I really do mean this';
const lockdown = { lockdown_enabled: true, unlock_phrases: [PHRASE] };
const schedule = { startTime: 540, endTime: 1020, days: ['Mon'] };

async function openTab(tab: string, settings: Partial<Settings> = {}, answers = {}) {
  const standIn = withStandIn({
    'settings:get': { ...DESKTOP_DEFAULTS, ...settings },
    'classifier:getStatus': { ai_classification_level: 'app_name', ai_cache_duration_minutes: 10 },
    'settings:getInstalledApps': ['Rechess', 'Chess', 'Cheddar', 'Mail'],
    ...answers,
  });
  await drawInApp(
    <PermissionGateProvider>
      <BlocksPage />
    </PermissionGateProvider>,
  );
  await userEvent.click(screen.getByRole('tab', { name: tab }));
  return standIn;
}

const press = (name: string | RegExp) => userEvent.click(screen.getByRole('button', { name }));
const textsOf = (role: string) => screen.getAllByRole(role).map(({ textContent }) => textContent);

it('suggests applications by keyboard, and previews a website as it will be stored', async () => {
  const { sent } = await openTab('Blocked', { ...lockdown, static_block_list: ['cheddar'] });
  await userEvent.type(screen.getByRole('combobox'), 'che');
  expect(textsOf('option')).toEqual(['Add "che"', 'Chess', 'Rechess']);
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Enter}');
  await userEvent.click(screen.getByRole('tab', { name: 'Websites' }));
  await userEvent.type(screen.getByLabelText('Website'), 'https://www.Example{Enter}');
  expect(textsOf('alert')).toEqual(['Enter a valid domain (e.g. example.com)']);
  await userEvent.keyboard('.com/feed');
  expect(document.body.textContent).toContain('Will block example.com/feed and everything under it');
  await userEvent.keyboard('{Enter}');
  expect(sent('settings:addToStaticBlockList')).toEqual([['Chess'], ['example.com/feed']]);
});

it('loosens nothing in Lockdown before the phrase is typed', async () => {
  const { sent, push } = await openTab('Blocked', { ...lockdown, static_block_list: ['chess', 'go'] });
  await press('Remove Go');
  await userEvent.keyboard(`${PHRASE}{Escape}`);
  await press('Remove Chess');
  await userEvent.keyboard('{Enter}I  really do mean this{Enter}');
  expect(sent('settings:removeFromStaticBlockList')).toEqual([]);
  await userEvent.clear(screen.getByLabelText('Unlock phrase'));
  await userEvent.keyboard(` ${PHRASE.toUpperCase()} {Enter}`);
  await push('settings-changed', { lockdown_enabled: false });
  await press('Remove Go');
  expect(sent('settings:removeFromStaticBlockList')).toEqual([['chess'], ['go']]);
});

it('marks the rules beyond the budget and takes no more', async () => {
  const rules = [300, 150, 100].map((length) => 'x'.repeat(length));
  const { sent } = await openTab('Blocked', { subjective_block_list: rules });
  await userEvent.type(screen.getByLabelText('Content to block'), 'News{Enter}');
  expect(document.body.textContent).toMatch(/451 \/ 500.*Not enforced.*Over the 500 character limit/);
  expect(sent('settings:addToSubjectiveBlockList')).toEqual([]);
});

it('shows all browsers as one row that stays, and guards what is allowed', async () => {
  const browser = (app: string) => ({ app, label: 'Browsers', isDefault: true, nonRemovable: true });
  const { sent } = await openTab('Allowed', {
    lockdown_enabled: true,
    no_scan_list: ['arc', 'zen'].map(browser),
  });
  await press('System apps 1');
  expect(screen.queryByRole('button', { name: /^Remove/ })).toBeNull();
  await userEvent.type(screen.getByRole('combobox'), 'Chess{Enter}');
  expect(sent('settings:addToNoScanList')).toEqual([]);
  await userEvent.keyboard('Yes, I choose to turn off this focus safeguard now{Enter}');
  expect(sent('settings:addToNoScanList')).toEqual([['Chess']]);
});

it('asks for one phrase a visit to edit the schedule, and writes a drag when it ends', async () => {
  const { sent } = await openTab('Block Settings', { ...lockdown, schedule });
  await press('Tue');
  await userEvent.keyboard(`${PHRASE}{Enter}`);
  await press('Mon');
  const [start, end] = screen.getAllByRole('slider');
  vi.spyOn(start.parentElement!, 'getBoundingClientRect').mockReturnValue(new DOMRect(0, 0, 100, 6));
  for (const [thumb, toPercent] of [
    [start, 99],
    [end, 120],
  ] as const) {
    await userEvent.pointer([
      { keys: '[MouseLeft>]', target: thumb },
      { coords: { clientX: 50 } },
      { coords: { clientX: toPercent } },
      { keys: '[/MouseLeft]' },
    ]);
  }
  await userEvent.keyboard('{ArrowLeft}');
  // The stand-in stores nothing, so each change starts from the first schedule.
  const changes = [{ days: ['Mon', 'Tue'] }, { startTime: 1005 }, { endTime: 0 }, { endTime: 1005 }];
  expect(sent('settings:setSchedule').flat()).toEqual(changes.map((change) => ({ ...schedule, ...change })));
});

it('writes a schedule only when the person changes it', async () => {
  const { sent } = await openTab('Block Settings', {});
  expect(sent('settings:setSchedule')).toEqual([]);
  await press('Sun');
  expect(sent('settings:setSchedule')).toEqual([
    [{ startTime: 0, endTime: 0, days: ['Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'] }],
  ]);
});

it('keeps the re-check interval within a minute and a day', async () => {
  const { sent } = await openTab('Block Settings', { schedule });
  const field = await screen.findByLabelText('Re-check interval');
  for (const value of ['', '0', '5000', '-3']) fireEvent.change(field, { target: { value } });
  expect(sent('classifier:setAICacheDuration')).toEqual([[1440], [1]]);
});

it('counts a pushed block once, and tells a month that could not be read from an empty one', async () => {
  vi.useFakeTimers({ now: Date.parse('2026-03-11T12:00:00Z'), toFake: ['Date'] });
  const { push, sent } = await openTab(
    'Statistics',
    { timezone: 'Asia/Tokyo', lifetime_blocked_count: 10 },
    { 'stats:fetchRange': { blockEvents: [], unblockDays: [], error: 'closed' } },
  );
  const row = { id: 'a', occurred_at: '2026-03-09T15:30:00.000Z', app_name: 'Chess', url: null };
  for (const _ of [1, 2]) await push('stats:event', { kind: 'block_inserted', row });
  await push('stats:event', {
    kind: 'unblock_day_updated',
    row: { local_date: '2026-03-10', unblocks_used: 2 },
  });
  await press('Tue, Mar 10: 1 block');
  expect(document.body.textContent).toMatch(
    /week1 blocksLifetime11 blocks.*Yesterday1 blocks2 unblocks.*ChessYesterday/,
  );

  await press('Previous month');
  await screen.findByText("Couldn't be read.");
  expect(sent('stats:fetchRange')).toEqual([
    [
      {
        from: '2026-01-31T15:00:00.000Z',
        to: '2026-02-28T15:00:00.000Z',
        cacheKey: '2026-02',
        blocksOnly: true,
      },
    ],
  ]);
});

it('allows in Lockdown what the list blocks only after the phrase, and the rest at once', async () => {
  vi.useFakeTimers({ now: Date.parse('2026-03-11T12:00:00Z'), toFake: ['Date'] });
  const isAppBlocked = (name: string) => name === 'Chess';
  const { push, sent } = await openTab('Statistics', lockdown, { 'settings:isAppBlocked': isAppBlocked });
  for (const app_name of ['Chess', 'Steam']) {
    const row = { id: app_name, occurred_at: '2026-03-11T11:00:00.000Z', app_name, url: null };
    await push('stats:event', { kind: 'block_inserted', row });
  }
  await press(/^Steam/);
  await press('Always allow');
  await press(/^Chess/);
  await press('Always allow');
  expect(sent('settings:addToNoScanList')).toEqual([['Steam']]);
  await userEvent.keyboard(`${PHRASE}{Enter}`);
  expect(sent('settings:addToNoScanList')).toEqual([['Steam'], ['Chess']]);
});

it("shows nothing of one person's past month to the next", async () => {
  const readMonth = vi.fn().mockResolvedValue({ blockEvents: [], unblockDays: [] });
  let user = { id: 'ada' };
  const answers = { 'stats:fetchRange': readMonth, 'auth:getCurrentUser': () => user };
  const { push } = await openTab('Statistics', {}, answers);
  await press('Previous month');
  readMonth.mockClear();
  user = { id: 'somebody-else' };
  await push('auth:stateChange', { user });
  expect(readMonth).toHaveBeenCalled();
});

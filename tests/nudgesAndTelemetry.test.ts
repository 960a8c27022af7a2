import { expect, it } from 'vitest';
import { allOf, LIMIT_MS } from './recordedDays.ts';
import { aRunningProgram } from './runningProgram.ts';

it(
  'tells of a browser without the extension on two days and then weekly, and beats once a day',
  async () => {
    const days = Array.from({ length: 20 }, (_, day) => day);
    const { notices, events } = await allOf({
      events: [
        { at: '00:00:00', request: ['settings:markOnboardingCompleted', {}] },
        ...days.flatMap((day) => [
          { day, at: '00:00:01', sleep: false, input: true, focus: { app: 'Firefox', title: 'The merger' } },
          { day, at: '00:16:30', sleep: true },
        ]),
      ],
    });
    const dayOf = (time: string) => Number(time.slice(8, 10)) - 10;
    expect(notices.map(({ at, title }) => [dayOf(at), title])).toEqual(
      [0, 1, 8, 15].map((day) => [day, "Workmosaic can't see your Firefox browsing"]),
    );
    const named = (name: string) => events.filter(({ event }) => event === name);
    expect(named('background_heartbeat').map(({ timestamp }) => dayOf(timestamp))).toEqual(days);
    expect(named('first_session_status').map(({ properties }) => properties)).toMatchObject([
      {
        checkpoint_minutes: 5,
        signed_in: true,
        ax_granted: true,
        unblocks_used_yesterday: 0,
        daily_quota: 5,
      },
      { checkpoint_minutes: 15 },
    ]);
    expect(JSON.stringify(events)).not.toMatch(/merger|Firefox|@/);
  },
  LIMIT_MS,
);

it('gives the pages the gap, and merges what they change into what the program keeps', async () => {
  const { ask, desktop, live, window } = await aRunningProgram({ startAt: '2026-03-10T09:00:00' });
  await ask('settings:markOnboardingCompleted', {});
  desktop.bringToFront({ name: 'Firefox', title: 'News' });
  await live(11);
  expect(await ask('setupNudges:getState')).toMatchObject({
    browserGaps: [{ browser: 'Firefox', gapSec: 660 }],
  });
  expect(await ask('setupNudges:patchState', [])).toEqual({ success: false, error: 'invalid_patch' });
  await ask('setupNudges:patchState', { setup_card_collapsed: true });
  expect(window.pushes.at(-1)).toMatchObject([
    'settings-changed',
    { setup_nudge_state: { setup_card_collapsed: true, os_notif_last_fired_day: '2026-03-10' } },
  ]);
  await ask('dev:resetSetupNudges');
  expect(await ask('setupNudges:getState')).toMatchObject({ browserGaps: [] });
});

it('reports a new account only for an installation that an advertisement led to', async () => {
  const { ask, backend, signUp } = await aRunningProgram();
  await signUp('ada@example.com');
  const { id: userId } = (await ask('auth:getCurrentUser')) as { id: string };
  const account = {
    deviceId: 'desk',
    userId,
    email: 'ada@example.com',
    eventTimeIso: '2026-03-10T09:00:00Z',
  };
  const upload = (changes = {}) => ask('ads:uploadAccountConversion', { ...account, ...changes });
  expect(await upload({ email: '' })).toEqual({ success: false, error: 'Missing required fields' });
  expect(await upload({ userId: 'grace' })).toEqual({ success: false, error: 'ACCOUNT_CHANGED' });
  expect(await upload()).toEqual({ success: false, data: { skipped: true, reason: 'no_ad_click' } });
  await fetch(`${backend.url}/install-success?device_id=desk&utm_source=search&utm_medium=cpc`);
  expect(await upload()).toEqual({ success: true, data: { order_id: `${userId}-desk`, duplicate: false } });
  const row = await fetch(`${backend.url}/rest/v1/device_attribution?device_id=eq.desk`, {
    headers: { apikey: backend.anonKey },
  });
  expect(await row.json()).toMatchObject([{ first_utm_source: 'search' }]);
});

it('prompts a member of a team until it is fixed, but not while snoozed', async () => {
  const { ask, desktop, live, signUp, window } = await aRunningProgram({ startAt: '2026-03-10T09:00:00' });
  const shown = () => window.pushes.findLast(([channel]) => channel === 'setup-items')?.[1];
  window.finishLoading();
  await signUp('ada@example.com');
  await ask('settings:markOnboardingCompleted', {});
  desktop.grant('accessibility', false);
  await live(2);
  expect(shown()).toBeUndefined();

  const { team_id } = (await ask('teams:createTeam', 'Acme')) as { team_id: string };
  await ask('teams:joinOwnTeam', team_id);
  await live(1);
  expect(shown()).toEqual({ items: [{ kind: 'accessibility' }] });
  await ask('setup:dismiss');
  desktop.bringToFront({ name: 'Firefox', title: 'News' });
  await live(29.9);
  expect(shown()).toEqual({ items: [] });
  await live(0.5);
  expect(shown()).toMatchObject({ items: [{ kind: 'accessibility' }, { browser: 'Firefox' }] });
  desktop.grant('accessibility', true);
  await live(0.25);
  expect(shown()).toMatchObject({ items: [{ browser: 'Firefox' }] });
});

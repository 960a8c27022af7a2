import { expect, expectTypeOf, it, vi } from 'vitest';
import { type BridgeTransport, createDesktopApi } from './createDesktopApi.ts';
import type { flatPushes, flatPushesWithRemover, namespacedPushes } from './members.ts';
import type { PushChannel } from './pushes.ts';
import { askedChannels } from './testing/askedChannels.ts';

type ValueOf<Table> = Table[keyof Table];

function aPage() {
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const transport = {
    platform: 'darwin',
    invoke: vi.fn(async (channel: string, ...args: unknown[]) => [channel, ...args]),
    send: vi.fn(),
    on(channel, listener) {
      const own = listeners.get(channel) ?? new Set();
      listeners.set(channel, own.add(listener));
      return () => own.delete(listener);
    },
  } satisfies BridgeTransport;
  const push = (channel: string, payload?: unknown) => {
    for (const listener of [...(listeners.get(channel) ?? [])]) listener(payload);
  };
  return { api: createDesktopApi(transport), transport, push };
}

it('asks on a channel of its own for each member, and can listen to every push', () => {
  const asked = askedChannels();
  expect([...new Set(asked)]).toEqual(asked);
  type Namespaces = typeof namespacedPushes;
  type Heard =
    | 'settings-changed'
    | ValueOf<typeof flatPushes>
    | ValueOf<typeof flatPushesWithRemover>
    | ValueOf<{ [Name in keyof Namespaces]: ValueOf<Namespaces[Name]> }>;
  expectTypeOf<Heard>().toEqualTypeOf<PushChannel>();
});

it('sends what the channels expect where a member takes something else', async () => {
  const { api, transport } = aPage();
  expect(await api.getAnalytics()).toEqual(['analytics:get', 'week']);
  expect(await api.extensions.openInstall('Google Chrome', 'https://example.com')).toEqual([
    'extensions:openInstall',
    { browser: 'Google Chrome', installLink: 'https://example.com' },
  ]);
  expect(await api.profile.answer('q1', true)).toEqual(['profile:answer', { id: 'q1', yes: true }]);
  expect(await api.teams.rotateKey('t1')).toEqual(['teams:rotateKey', 't1']);
  expect(await api.invoke('any:thing', 1, 2)).toEqual(['any:thing', 1, 2]);
  api.theme.effectiveThemeChanged(true);
  expect(transport.send).toHaveBeenCalledWith('theme:effectiveChanged', true);
});

it('gives a team’s range whole, though it comes in parts', async () => {
  const { api, transport } = aPage();
  const days = { teamId: 'a', fromDate: '2026-03-09', toDate: '2026-03-10' };
  const next = { memberUserId: 'bob', localDate: '2026-03-10' };
  const answers: object[] = [
    { success: true, blocks: [1, 2], roster: [], next },
    { success: true, blocks: [3], roster: ['ada'] },
    { success: true, blocks: [1], next },
    { success: false, error: 'unreadable' },
  ];
  transport.invoke.mockImplementation(async () => answers.shift() as never);
  expect(await api.teams.getTeamRange(days)).toEqual({ success: true, blocks: [1, 2, 3], roster: ['ada'] });
  expect(transport.invoke.mock.calls).toEqual(
    [null, next].map((from) => ['teams:getTeamRange', { ...days, from }]),
  );
  expect(await api.teams.getTeamRange(days)).toEqual({ success: false, error: 'unreadable' });
});

it('hands pushes to their subscribers until those are removed', () => {
  const { api, push } = aPage();
  const [kept, dropped, plain] = [vi.fn(), vi.fn(), vi.fn()];
  api.onOpenHelp(kept);
  const remove = api.onOpenHelp(dropped);
  expect(api.onBreakEnded(plain)).toBeUndefined();
  remove();
  push('help:open', { topic: 'Bug report' });
  push('break-ended', 'ignored');
  expect([kept.mock.calls, dropped.mock.calls, plain.mock.calls]).toEqual([
    [[{ topic: 'Bug report' }]],
    [],
    [[]],
  ]);
  api.removeAllListeners('help:open');
  push('help:open');
  expect(kept).toHaveBeenCalledTimes(1);
});

it('relays changed settings to the other windows', async () => {
  const [first, second] = [aPage(), aPage()];
  const stopFirst = first.api.onSettingsChanged(() => undefined);
  const received = await new Promise((resolve) => {
    const stopSecond = second.api.onSettingsChanged((payload) => {
      stopSecond();
      resolve(payload);
    });
    first.push('settings-changed', { streak: 3 });
  });
  stopFirst();
  expect(received).toEqual({ streak: 3 });
});

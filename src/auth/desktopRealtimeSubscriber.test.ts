import { expect, it } from 'vitest';
import type { AppWindow } from '../platform/platform.ts';
import { DesktopRealtimeSubscriber } from './desktopRealtimeSubscriber.ts';

it('follows the row of one person at a time and tells a window that is there', async () => {
  const calls: string[] = [];
  let tell = (_change: { new?: object }) => {};
  const channel = (name: string) => ({
    name,
    on: (_type: string, _filter: object, listener: typeof tell) => {
      tell = listener;
      return { subscribe: () => calls.push(`open ${name.split('=eq.')[1]}`) };
    },
  });
  const client = { channel, removeChannel: async () => calls.push('close') };
  const pushes: unknown[] = [];
  const aWindow = (isDestroyed: boolean) =>
    ({
      isDestroyed: () => isDestroyed,
      push: (...push: unknown[]) => pushes.push(push),
    }) as unknown as AppWindow;
  const transport = {
    isAuthenticated: async () => true,
    currentUserId: 'ann',
    getUserId: async () => null,
    getSupabaseClient: () => client,
  };
  const settingsManager: { supabaseTransport?: typeof transport } = {};
  const subscriber = new DesktopRealtimeSubscriber({
    settingsManager,
    getMainWindow: () => aWindow(true),
    windows: { all: () => [aWindow(true), aWindow(false)] },
  });

  await subscriber.start();
  settingsManager.supabaseTransport = transport;
  await Promise.all([subscriber.start(), subscriber.start()]);
  transport.currentUserId = 'ben';
  await subscriber.start();
  tell({ new: { user_id: 'ben' } });
  tell({});
  await subscriber.stop();
  await subscriber.stop();
  expect(calls).toEqual(['open ann', 'close', 'open ben', 'close']);
  expect(pushes).toEqual([['user-settings-changed', { user_id: 'ben' }]]);
});

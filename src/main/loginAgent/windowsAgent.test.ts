import { expect, it, vi } from 'vitest';
import { createFakePlatform } from '../../platform/fake/createFakePlatform.ts';
import type { StartupEntry } from '../../platform/platform.ts';
import { createBackgroundAgent } from './backgroundAgent.ts';
import { APP_USER_MODEL_ID, createWindowsAgent } from './windowsAgent.ts';

const EXE = 'C:\\Users\\Jürgen Weiß\\Workmosaic\\Workmosaic.exe';
const AGENT: StartupEntry = { name: 'Workmosaic', path: EXE, args: ['--agent'], enabled: true };

function aWindows(entries: StartupEntry[]) {
  const { platform, state } = createFakePlatform({ os: 'win32', executable: EXE });
  state.startupEntries = entries;
  const set = vi.spyOn(platform.startupEntries, 'set');
  return { agent: createWindowsAgent(platform), state, set };
}

it.each([
  { case: 'as it was written', entry: {}, writes: 0 },
  { case: 'in other letters', entry: { path: EXE.toUpperCase().replace('SS', 'ß') }, writes: 0 },
  { case: 'of an earlier version', entry: { args: ['--hidden'] }, writes: 1 },
  { case: 'of another folder', entry: { path: 'D:\\Workmosaic.exe' }, writes: 1 },
  { case: 'that is absent', entry: null, writes: 1 },
])('leaves the right entry $case alone and mends any other', async ({ entry, writes }) => {
  const { agent, state, set } = aWindows(entry === null ? [] : [{ ...AGENT, ...entry }]);
  expect(await agent.register()).toEqual({ ok: true, error: '' });
  expect(set).toHaveBeenCalledTimes(writes);
  if (writes > 0) expect(state.startupEntries).toEqual([AGENT]);
});

it('keeps off what the person switched off', async () => {
  const { agent, state } = aWindows([{ ...AGENT, args: ['--hidden'], enabled: false }]);
  await agent.register();
  expect([state.startupEntries, await agent.status()]).toEqual([
    [{ ...AGENT, enabled: false }],
    'requires-approval',
  ]);
  await agent.unregister();
  expect(await agent.status()).toBe('not-registered');
});

it('removes the entry of an earlier version that would open the window at logon, and none of the person', async () => {
  const others = [
    { ...AGENT, name: 'com.tool', args: ['--tool'] },
    ...['My timeline', 'Workmosaic.exe'].map((name) => ({ ...AGENT, name, args: [] })),
  ];
  const { agent, state } = aWindows([{ ...AGENT, name: APP_USER_MODEL_ID, args: [] }, ...others, AGENT]);
  await agent.register();
  expect(state.startupEntries).toEqual([...others, AGENT]);
});

it.each(['darwin', 'linux'] as const)(
  'registers once and for all on %s, or says that it cannot',
  async (os) => {
    const agent = createBackgroundAgent(createFakePlatform({ os, packaged: true }).platform);
    const answers = [await agent.status(), await agent.reconcile(true), await agent.status()];
    const unsupported = { ok: false, error: 'unsupported' };
    expect(answers).toEqual(
      os === 'darwin'
        ? ['not-registered', { ok: true, error: '' }, 'enabled']
        : ['unsupported', unsupported, 'unsupported'],
    );
  },
);

it('leaves the entry of the packaged program alone when one from the project quits', async () => {
  const { platform, state } = createFakePlatform({ os: 'win32', packaged: false });
  state.startupEntries = [AGENT];
  await createBackgroundAgent(platform).reconcile(false);
  expect(state.startupEntries).toEqual([AGENT]);
});

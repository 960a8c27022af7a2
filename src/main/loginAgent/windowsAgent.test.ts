import { beforeEach, expect, it, vi } from 'vitest';
import { createFakePlatform } from '../../platform/fake/createFakePlatform.ts';
import type { StartupEntry } from '../../platform/platform.ts';
import { createBackgroundAgent } from './backgroundAgent.ts';
import { createWindowsAgent } from './windowsAgent.ts';

const EXE = 'C:\\Program Files\\Workmosaic\\Workmosaic.exe';
const AGENT: StartupEntry = { name: 'Workmosaic', command: `"${EXE}" --agent`, enabled: true };

beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => undefined));

function aWindows(entries: StartupEntry[]) {
  const { platform, state } = createFakePlatform({ os: 'win32', executable: EXE });
  state.startupEntries = entries;
  const set = vi.spyOn(platform.startupEntries, 'set');
  // The answer of the system's tool, which knows the value as it was written.
  const agent = createWindowsAgent(platform, async (tool, args) => {
    const own = entries.find(({ name }) => name === 'Workmosaic');
    if (!tool.endsWith('System32\\reg.exe') || args?.at(-1) !== 'Workmosaic' || !own) throw new Error('1');
    return `\r\nHKEY_CURRENT_USER\\...\\Run\r\n    Workmosaic    REG_SZ    ${own.command}\r\n\r\n`;
  });
  return { agent, state, set };
}

it.each([
  { case: 'as it was written', command: AGENT.command, writes: 0 },
  { case: 'in other letters', command: AGENT.command.toUpperCase().replace('AGENT', 'agent'), writes: 0 },
  { case: 'of an earlier version', command: `"${EXE}" --hidden`, writes: 1 },
  { case: 'of another folder', command: '"D:\\Workmosaic.exe" --agent', writes: 1 },
  { case: 'that is absent', command: null, writes: 1 },
])('leaves the right entry $case alone and mends any other', async ({ command, writes }) => {
  const { agent, state, set } = aWindows(command === null ? [] : [{ ...AGENT, command }]);
  expect(await agent.register()).toEqual({ ok: true, error: '' });
  expect(set).toHaveBeenCalledTimes(writes);
  if (writes > 0) expect(state.startupEntries).toEqual([AGENT]);
});

it('keeps off what the person switched off', async () => {
  const { agent, state } = aWindows([{ name: 'Workmosaic', command: `"${EXE}" --hidden`, enabled: false }]);
  await agent.register();
  expect([state.startupEntries, await agent.status()]).toEqual([
    [{ ...AGENT, enabled: false }],
    'requires-approval',
  ]);
  await agent.unregister();
  expect(await agent.status()).toBe('not-registered');
});

it('removes an entry that would open the window at logon, and no other', async () => {
  const other = { name: 'Other', command: `"${EXE}" --tool`, enabled: true };
  const { agent, state } = aWindows([{ name: 'com.app', command: EXE, enabled: true }, other, AGENT]);
  await agent.register();
  expect(state.startupEntries).toEqual([other, AGENT]);
});

it.each(['darwin', 'linux'] as const)(
  'registers once and for all on %s, or says that it cannot',
  async (os) => {
    const agent = createBackgroundAgent(createFakePlatform({ os }).platform);
    const answers = [await agent.status(), await agent.reconcile(true), await agent.status()];
    const unsupported = { ok: false, error: 'unsupported' };
    expect(answers).toEqual(
      os === 'darwin'
        ? ['not-registered', { ok: true, error: '' }, 'enabled']
        : ['unsupported', unsupported, 'unsupported'],
    );
  },
);

import {
  chmodSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { createFakePlatform } from '../../platform/fake/createFakePlatform.ts';
import type { OsName } from '../../platform/platform.ts';
import { listenPath, mcpEndpoint } from '../endpoint.ts';
import { claudeConfigPath, removeTeamEntry } from './claudeDesktop.ts';
import { buildClaudeCodeOneLiner } from './clientConfig.ts';
import { registerMcpHandlers } from './mcpHandlers.ts';

const isWindows = process.platform === 'win32';

function aComputer(config?: string, os?: OsName) {
  const userData = mkdtempSync(join(tmpdir(), 'mcp-'));
  onTestFinished(() => rmSync(userData, { recursive: true }));
  const { platform, ask } = createFakePlatform({ userData, os });
  registerMcpHandlers(platform.channels, { platform });
  const file = claudeConfigPath(platform.app);
  const write = (path: string, text = '') => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text);
  };
  if (config !== undefined) write(file, config);
  const connect = (target?: string) => ask('mcp:connectClaudeDesktop', { target });
  return { app: platform.app, userData, ask, file, write, connect, read: () => readFileSync(file, 'utf8') };
}

it('adds and removes its own entries, and keeps everything else', async () => {
  const theirs = { theme: 'dark', mcpServers: { other: { command: 'x', env: { KEY: 'secret' } } } };
  const { app, ask, connect, read, write, userData } = aComputer(JSON.stringify(theirs));
  expect(await connect()).toEqual({ success: true });
  const { command, args } = (await ask('mcp:getConnectInfo')) as Record<string, unknown>;
  const withOurs = { ...theirs, mcpServers: { ...theirs.mcpServers, workmosaic: { command, args } } };
  expect(read()).toBe(`${JSON.stringify(withOurs, null, 2)}\n`);

  await connect('team');
  expect(await ask('mcp:getStatus')).not.toHaveProperty('team');
  write(join(userData, 'teams', 'mkey-1.bin'));
  expect(await ask('mcp:getStatus')).toMatchObject({
    claudeDesktopInstalled: true,
    connected: 'yes',
    team: 'yes',
  });
  removeTeamEntry(app);
  expect(JSON.parse(read())).toEqual(withOurs);
});

it.each([{ env: { OLD: '1' } }, { args: [] }, { command: 'elsewhere' }])(
  'calls an entry with %j stale',
  async (change) => {
    const { ask, write, file } = aComputer();
    const entry = { ...((await ask('mcp:getConnectInfo')) as object), ...change };
    write(file, JSON.stringify({ mcpServers: { workmosaic: entry } }));
    expect(await ask('mcp:getStatus')).toMatchObject({ connected: 'stale' });
  },
);

it.each(['{"mcpServers": {', '[]', 'null'])('leaves the text %s untouched', async (text) => {
  const { ask, connect, read } = aComputer(text);
  expect(await connect()).toEqual({ success: false, error: 'config_unreadable' });
  expect([read(), await ask('mcp:getStatus')]).toMatchObject([text, { connected: 'no' }]);
});

it('keeps the servers of an earlier Claude when Windows has installed it from its package since', async () => {
  const { app, connect, file, write } = aComputer('{"mcpServers": {"other": {"command": "x"}}}', 'win32');
  mkdirSync(join(app.env.LOCALAPPDATA!, 'Packages', 'Claude_pzs8sxrjxfjjc'), { recursive: true });
  const packaged = claudeConfigPath(app);
  expect(packaged).toContain(join('Claude_pzs8sxrjxfjjc', 'LocalCache', 'Roaming', 'Claude'));
  await connect();
  const serversIn = (path: string) => Object.keys(JSON.parse(readFileSync(path, 'utf8')).mcpServers);
  expect([serversIn(packaged), serversIn(file)]).toEqual([['other', 'workmosaic'], ['other']]);
  write(packaged, '{}');
  await connect();
  expect(serversIn(packaged)).toEqual(['workmosaic']);
});

it.skipIf(isWindows)('does not take a file that it cannot read for none', async () => {
  const { connect, file } = aComputer('');
  rmSync(file);
  symlinkSync(file, file);
  expect(await connect()).toMatchObject({ success: false, error: expect.stringContaining('ELOOP') });
  expect(lstatSync(file).isSymbolicLink()).toBe(true);
});

it.skipIf(isWindows)(
  'makes a new file private, keeps the mode of an old one, and writes through a link',
  async () => {
    const { app, connect, file, write, userData } = aComputer();
    expect(await connect()).toEqual({ success: false, error: 'not_installed' });
    mkdirSync(join(app.paths.systemApplications[0], 'Claude.app'), { recursive: true });
    await connect();
    expect(statSync(file).mode & 0o777).toBe(0o600);

    const target = join(userData, 'dotfiles', 'claude.json');
    write(target, '{"mcpServers": []}');
    chmodSync(target, 0o664);
    rmSync(file);
    symlinkSync(target, file);
    await connect();
    expect([statSync(target).mode & 0o777, readFileSync(target, 'utf8')]).toEqual([
      0o664,
      expect.stringContaining('"workmosaic"'),
    ]);
  },
);

it.each([
  [
    'darwin',
    '/A/workmosaic-mcp',
    '/Application Support/$x`"',
    '/A/workmosaic-mcp "/Application Support/\\$x\\`\\""',
  ],
  ['win32', 'C:\\$A\\', 'workmosaic-mcp-1', '"C:\\`$A\\\\" workmosaic-mcp-1'],
])('quotes the command for %s', (os, command, endpoint, words) => {
  expect(buildClaudeCodeOneLiner({ command, args: [endpoint] }, 'k', os)).toBe(
    `claude mcp add --scope user k -- ${words}`,
  );
});

it("names a pipe after the person's folder", () => {
  expect(listenPath(mcpEndpoint('abc', 'team', 'win32'), 'win32')).toBe(
    '\\\\.\\pipe\\workmosaic-mcp-ba7816bf8f01cfea-team',
  );
});

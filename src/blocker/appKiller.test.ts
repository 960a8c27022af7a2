import { expect, it } from 'vitest';
import type { OsName } from '../platform/platform.ts';
import { createAppKiller } from './appKiller.ts';

const [OWN_PID, HOST_PID] = [900, 901];
const QUIT = 'osascript -e on run argv -e tell application (item 1 of argv) to quit -e end run --';

/** Nothing is run: the commands are only noted, and those fail that `failing` fits. */
function aKiller(os: OsName, failing?: RegExp) {
  const commands: string[] = [];
  const run = async (tool: string, args: readonly string[]) => {
    const command = [tool, ...args].join(' ');
    commands.push(command);
    return { code: failing?.test(command) ? 1 : 0, timedOut: false, stdout: '', stderr: '' };
  };
  const isSharedHost = (pid: number) => pid === HOST_PID;
  return { commands, ...createAppKiller({ os, tools: { run }, ownPid: OWN_PID, isSharedHost }) };
}

it.each<[OsName, RegExp | undefined, string[]]>([
  ['darwin', undefined, [`${QUIT} -e "x\\`]],
  ['darwin', /osascript/, [`${QUIT} -e "x\\`, 'kill -TERM 42']],
  ['darwin', /./, [`${QUIT} -e "x\\`, 'kill -TERM 42', 'kill -9 42']],
  ['win32', /./, ['taskkill /PID 42 /F']],
])('ends an application on sight on %s when %s fails', async (os, failing, expected) => {
  const { quitOrKillApp, commands } = aKiller(os, failing);
  await quitOrKillApp('-e "x\\', 42);
  expect(commands).toEqual(expected);
});

it.each([0, 1, -1, -42, 4.2, Number.NaN, 2 ** 32 - 1, OWN_PID, HOST_PID, '42', null])(
  'sends nothing to the process id %s',
  async (odd) => {
    const pid = odd as number;
    for (const os of ['darwin', 'win32'] as const) {
      const { quitOrKillApp, killAppGraceful, killAppForce, commands } = aKiller(os, /osascript/);
      await quitOrKillApp('Chess', pid);
      expect([await killAppGraceful(pid, 'Chess'), await killAppForce(pid, 'Chess')]).toEqual([false, false]);
      expect(commands.filter((command) => !command.startsWith(QUIT))).toEqual([]);
    }
  },
);

it.each([
  { name: 'Notes', failing: /^(kill|ps)/, isEnded: true, byName: [] },
  { name: '-f .*|(a)', failing: /^kill/, isEnded: true, byName: ['pkill -x -- -f \\.\\*\\|\\(a\\)'] },
  { name: 'Notes', failing: /kill/, isEnded: false, byName: ['pkill -x -- Notes'] },
  { name: 'Workmosaic Helper', failing: /^kill/, isEnded: false, byName: [] },
  { name: 'Electronics', failing: /^kill/, isEnded: true, byName: ['pkill -x -- Electronics'] },
  { name: '', failing: /^kill/, isEnded: false, byName: [] },
])('closes "$name" by its very name only while its process is there: $failing fails', async (given) => {
  const { killAppGraceful, commands } = aKiller('darwin', given.failing);
  expect(await killAppGraceful(42, given.name)).toBe(given.isEnded);
  expect(commands).toEqual(['kill -TERM 42', 'ps -p 42', ...given.byName]);
});

it('asks before it forces on Windows', async () => {
  const { killAppGraceful, killAppForce, commands } = aKiller('win32', /T$/);
  expect([await killAppGraceful(42, 'Chess'), await killAppForce(42, 'Chess')]).toEqual([false, true]);
  expect(commands).toEqual(['taskkill /PID 42 /T', 'taskkill /PID 42 /T /F']);
});

import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { createFakePlatform } from '../platform/fake/createFakePlatform.ts';
import type { OsName } from '../platform/platform.ts';
import { createRunningApps } from '../sensing/index.ts';
import { executeCommand } from '../utils/runCommand.ts';
import { createAppKiller } from './appKiller.ts';

const OWN_PID = 900;

/** On a played computer whose tools fail where `failing` fits; what they were asked is noted. */
function aKiller(os: OsName, failing?: RegExp) {
  const { desktop, platform, isRunningTools } = createFakePlatform({ os });
  const commands: string[] = [];
  const run: typeof platform.tools.run = async (tool, args, options) => {
    const command = [tool, ...args].join(' ').replace(/^osascript .* to (\w+) .* --/, '$1');
    if (!/^(tasklist|ps)/.test(command)) commands.push(command);
    if (failing?.test(command)) return { code: 1, timedOut: false, stdout: '', stderr: '' };
    return platform.tools.run(tool, args, options);
  };
  const { processesOf } = createRunningApps({
    os,
    run: (tool, args) => executeCommand({ run }, tool, args),
    pathOf: (name) => desktop.applications.get(name)?.path ?? null,
  });
  /** The process that the sensor sees when the application is in front. */
  const seen = (name: string) => {
    desktop.bringToFront({ name });
    return desktop.activeWindow()?.owner.processId ?? desktop.front!.pid;
  };
  const settled = async () => {
    do await nextTurn();
    while (isRunningTools());
  };
  const left = () => [...desktop.applications.keys()];
  return {
    desktop,
    commands,
    seen,
    left,
    settled,
    ...createAppKiller({ os, tools: { run }, ownPid: OWN_PID, processesOf }),
  };
}

it.each(['darwin', 'win32'] as const)('closes an application on %s, but no unsaved work', async (os) => {
  const { desktop, seen, left, settled, killAppGraceful } = aKiller(os);
  for (const name of ['Word', '微信', 'Discord']) desktop.place({ name, hasUnsavedWork: name === 'Word' });
  expect(await killAppGraceful(seen('Discord'), 'Discord')).toBe(true);
  expect(await killAppGraceful(seen('微信'), '微信')).toBe(true);
  const answer = killAppGraceful(seen('Word'), 'Word');
  await settled();
  expect([left(), desktop.front?.title]).toEqual([['Word'], 'Save changes?']);
  desktop.place({ name: 'Word', title: 'Contract' });
  expect([await answer, left()]).toEqual([true, ['Word']]);
});

it('ends the very application whose window Windows keeps in one process with others', async () => {
  const { seen, left, killAppGraceful, quitOrKillApp, killAppForce } = aKiller('win32');
  const names = ['Solitaire', 'CalculatorApp'];
  for (const end of [
    (pid: number, name: string) => killAppGraceful(pid, name),
    (pid: number, name: string) => quitOrKillApp(name, pid),
    (pid: number, name: string) => killAppForce(pid, name),
  ]) {
    const pids = names.map(seen);
    expect(new Set(pids).size).toBe(1);
    expect([await end(pids[1], 'CalculatorApp'), left()]).toEqual([true, ['Solitaire']]);
  }
  expect([await quitOrKillApp('Calculator', seen('Solitaire')), left()]).toEqual([false, ['Solitaire']]);
});

it('tells where the system refuses', async () => {
  const onMac = aKiller('darwin');
  onMac.desktop.grant('automation', false);
  expect(await onMac.killAppGraceful(onMac.seen('Chess'), 'Chess')).toBe(false);
  expect(onMac.left()).toEqual(['Chess']);
  const onWindows = aKiller('win32');
  onWindows.desktop.place({ name: 'Chess', isElevated: true });
  const pid = onWindows.seen('Chess');
  expect([
    await onWindows.killAppGraceful(pid, 'Chess'),
    await onWindows.quitOrKillApp('Chess', pid),
  ]).toEqual([false, false]);
  onWindows.desktop.quit('Chess');
  expect(await onWindows.killAppGraceful(pid, 'Chess')).toBe(true);
});

it.each<[RegExp | undefined, string[]]>([
  [undefined, ['quit -e "x\\']],
  [/^quit/, ['quit -e "x\\', 'kill -TERM PID']],
  [/./, ['quit -e "x\\', 'kill -TERM PID', 'kill -9 PID']],
])('ends an application on sight on a Mac when %s fails', async (failing, expected) => {
  const { quitOrKillApp, seen, commands, settled } = aKiller('darwin', failing);
  const pid = seen('-e "x\\');
  await quitOrKillApp('-e "x\\', pid);
  await settled();
  expect(commands.map((command) => command.replace(String(pid), 'PID'))).toEqual(expected);
});

it.each([0, 1, -1, -42, 4.2, Number.NaN, 2 ** 32 - 1, OWN_PID, '42', null])(
  'sends nothing to the process id %s',
  async (odd) => {
    const pid = odd as number;
    for (const os of ['darwin', 'win32'] as const) {
      const { quitOrKillApp, killAppGraceful, killAppForce, commands, settled } = aKiller(os, /^quit/);
      await quitOrKillApp('Chess', pid);
      expect([await killAppGraceful(pid, 'Chess'), await killAppForce(pid, 'Chess')]).toEqual([false, false]);
      await settled();
      expect(commands.filter((command) => command !== 'quit Chess')).toEqual([]);
    }
  },
);

it.each([
  { name: 'Notes', hasQuit: true, isEnded: true, byName: [] },
  { name: '-f .*|(a)', isEnded: true, byName: ['pkill -9 -x -- -f \\.\\*\\|\\(a\\)'] },
  { name: 'Workmosaic Helper', isEnded: false, byName: [] },
  { name: 'Electronics', isEnded: true, byName: ['pkill -9 -x -- Electronics'] },
  { name: '', isEnded: false, byName: [] },
])(
  'forces "$name" by its very name only while its process is there',
  async ({ name, hasQuit, isEnded, byName }) => {
    const { killAppForce, commands, seen, desktop } = aKiller('darwin', /^kill/);
    const pid = seen(name);
    if (hasQuit) desktop.quit(name);
    expect(await killAppForce(pid, name)).toBe(isEnded);
    expect(commands).toEqual([`kill -9 ${pid}`, ...byName]);
  },
);

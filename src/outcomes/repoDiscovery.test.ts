import { symlinkSync } from 'node:fs';
import { join, relative, win32 } from 'node:path';
import { expect, it } from 'vitest';
import { leadsAway } from './foundFiles.ts';
import { type DiscoveryOptions, discoverGitDirs } from './repoDiscovery.ts';
import { scanRoots } from './scanRoots.ts';
import { aGitHome } from './testing/gitHome.ts';

const isWindows = process.platform === 'win32';

async function discover(home: string, options: Partial<DiscoveryOptions> = {}) {
  const { gitDirs, stats } = await discoverGitDirs({ roots: [{ dir: home }], ...options });
  return { found: gitDirs.map((gitDir) => relative(home, gitDir).replaceAll('\\', '/')), stats };
}

it('finds clones and submodules, folds worktrees, and enters neither links nor pruned folders', async () => {
  const { home, write } = aGitHome();
  write('app/.git/worktrees/w/commondir', '../..\n');
  write('app/.agents/w/.git', `gitdir: ${join(home, 'app/.git/worktrees/w')}\r\n`);
  write('app/lib/.git', ' gitdir: ../.git/modules/lib \n');
  write('damaged/.git', 'nothing');
  write('app/vendor/other/.git/HEAD');
  write('1/2/3/4/5/6/7/.git/HEAD');
  write('1/2/3/4/5/6/7/8/.git/HEAD');
  write('linked/file');
  symlinkSync(join(home, 'app/vendor/other/.git'), join(home, 'linked/.git'), 'junction');
  symlinkSync(home, join(home, 'app/loop'), 'junction');
  expect(await discover(home)).toMatchObject({
    found: ['1/2/3/4/5/6/7/.git', 'app/.git', 'app/.git/modules/lib', 'linked/.git'],
    stats: { found: 5, worktreeFiles: 3, depthCapped: true, complete: true },
  });
});

it('leaves out the system folders at the root of a drive, and a root that is unreadable', async () => {
  const { home, write } = aGitHome();
  for (const folder of ['Users/grace', 'src/Users']) write(`${folder}/.git/HEAD`);
  const roots = [{ dir: join(home, 'gone') }, { dir: home, drive: true, maxDepth: 3 }];
  expect((await discover(home, { roots })).found).toEqual(['src/Users/.git']);
});

it('says so when it stopped at the cap or at the budget', async () => {
  const { home, write } = aGitHome();
  for (const folder of ['a', 'b', 'c']) write(`${folder}/.git/HEAD`);
  expect((await discover(home, { maxRoots: 2 })).stats).toMatchObject({
    found: 2,
    rootCapped: true,
    complete: false,
  });
  let nowMs = 0;
  const never = () => () => {};
  const clock = { now: () => (nowMs += 3000), after: never, every: never };
  expect((await discover(home, { clock })).stats).toMatchObject({
    found: 1,
    budgetExhausted: true,
    complete: false,
  });
});

it('goes on where an earlier walk stopped', async () => {
  const { home, write } = aGitHome();
  const names = ['a/.git', 'a/b/.git', 'a/c-d/.git', 'a/c/d/.git', 'e/.git'];
  for (const name of names) write(`${name}/HEAD`);
  const found: string[] = [];
  let startAt: DiscoveryOptions['startAt'] = null;
  do {
    const walk = await discoverGitDirs({ roots: [{ dir: home }], maxRoots: 1, startAt });
    found.push(...walk.gitDirs.map((gitDir) => relative(home, gitDir).replaceAll('\\', '/')));
    startAt = walk.stoppedAt;
  } while (startAt);
  expect(found.sort()).toEqual(names.sort());
});

const SHARE = '//nas/home/ada/web';
it.each([
  ['//evil.example/x', 'C:/web', true],
  ['\\\\evil.example\\x', 'C:/web', true],
  ['\\\\?\\UNC\\evil.example\\x', 'C:/web', true],
  ['//./pipe/x', 'C:/web', true],
  ['//evil.example/x', SHARE, true],
  ['../aux.git/x', 'C:/web', true],
  ['COM1', 'C:/web', true],
  ['//nas/home/ada/main/.git', SHARE, false],
  ['../main/.git/worktrees/web', SHARE, false],
  ['D:/main/.git', 'C:/web', false],
  ['../console/.git', 'C:/web', false],
])('on Windows, %j in %j leads away: %s', (target, from, leads) => {
  expect(leadsAway(target, win32.resolve(from), win32)).toBe(leads);
});

it('opens nothing of a repository that leads to another computer or to a device', async () => {
  const { home, write } = aGitHome();
  write('file/.git', 'gitdir: //evil.example/x');
  write('common/.git/commondir', '//evil.example/x');
  write('device/.git', `gitdir: ${isWindows ? 'NUL' : '/dev/fd'}`);
  write('linked/file');
  if (!isWindows) symlinkSync('/dev', join(home, 'linked/.git'));
  expect((await discover(home)).found).toEqual([]);
});

it.each([
  { os: 'win32', code: 0, dirs: ['home', 'C:\\', 'D:\\'] },
  { os: 'win32', code: 1, dirs: ['home'] },
  { os: 'darwin', code: 0, dirs: ['home'] },
] as const)('starts at $dirs on $os when the drive query ends with $code', async ({ os, code, dirs }) => {
  const run = async () => ({ code, timedOut: false, stdout: 'C:\r\n d: \r\nE:\\\r\nDATA\r\n', stderr: '' });
  expect((await scanRoots('home', os, { run })).map(({ dir }) => dir)).toEqual(dirs);
});

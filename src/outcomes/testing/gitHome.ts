import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';
import { createFakePlatform } from '../../platform/fake/createFakePlatform.ts';
import { playedGit, playedRepository } from '../../platform/workbench/playedRepositories.ts';

export const MORNING = Date.parse('2026-03-10T09:00:00Z');

/** A home folder of the test's own, with the real git. */
export function aGitHome() {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'git-home-')));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const { tools } = createFakePlatform({ os: 'darwin', home }).platform;

  function write(path: string, content: string | Buffer = ''): string {
    const file = join(home, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, content);
    return file;
  }

  function workingCopy(folder: string, nowMs = MORNING) {
    const git = playedGit(home, folder, nowMs);
    function commit(subject: string, file = `${subject}.txt`): void {
      writeFileSync(join(folder, file), subject);
      git('add', file);
      git('commit', '-m', subject);
    }
    return { folder, gitDir: join(folder, '.git'), git, commit };
  }

  const repository = (name: string) => workingCopy(playedRepository(home, name, MORNING));

  /** The code host merges a branch as one commit and deletes it, and so does the person. */
  function mergeAndPrune(name: string, branch: string, nowMs = MORNING): void {
    const folder = playedRepository(home, name, nowMs);
    const git = playedGit(home, folder, nowMs);
    const remote = git('remote', 'get-url', '--push', 'origin');
    const onHost = playedGit(home, remote, nowMs);
    const merged = onHost('commit-tree', `${branch}^{tree}`, '-p', 'main', '-m', `Merge ${branch}`);
    onHost('update-ref', 'refs/heads/main', merged);
    onHost('branch', '-D', branch);
    git('fetch', '--prune', remote, '+refs/heads/*:refs/remotes/origin/*');
    git('branch', '-D', branch);
  }
  return { home, tools, write, workingCopy, repository, mergeAndPrune };
}

import { appendFileSync, existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { executeCommandSync } from '../../utils/runCommand.ts';
import { createRealTools } from '../realTools.ts';
import { GIT_ENVIRONMENT } from './systemTools.ts';

/** Owner and name, such as "acme/webapp". */
export const REPOSITORY_NAME = /^\w[\w.-]*\/\w[\w.-]*$/;
const BRANCH_NAME = /^\w[\w./-]*$/;

export interface PlayedPush {
  repository: string;
  branch: string;
  /** The subjects of the commits that are made and pushed, the oldest first. */
  commits: string[];
}

/** The real git in a folder, as the played person runs it at that moment. Answers what it prints. */
export function playedGit(home: string, cwd: string, nowMs: number, email = 'ada@example.com') {
  const person = {
    NAME: 'Ada Lovelace',
    EMAIL: email,
    DATE: `${Math.floor(nowMs / 1000)} +0000`,
  };
  const identity = Object.entries(person).flatMap(([key, value]) =>
    ['AUTHOR', 'COMMITTER'].map((role) => [`GIT_${role}_${key}`, value]),
  );
  const env = { ...GIT_ENVIRONMENT, ...Object.fromEntries(identity), HOME: home, GIT_EDITOR: 'true' };
  const tools = createRealTools(env);
  return (...args: string[]) => executeCommandSync(tools, 'git', args, { cwd, timeoutMs: 30_000 }).trim();
}

/** A working copy under `code/`, made when it is first needed. Its remote has GitHub's address and lies in the home. */
export function playedRepository(home: string, repository: string, nowMs: number): string {
  if (!REPOSITORY_NAME.test(repository)) throw new Error('A repository is named like "acme/webapp"');
  const folder = join(home, 'code', repository);
  if (existsSync(join(folder, '.git'))) return folder;
  const remote = join(home, '.system', 'remotes', `${repository}.git`);
  mkdirSync(folder, { recursive: true });
  const git = playedGit(home, folder, nowMs);
  git('init', '--bare', '--template=', '--initial-branch=main', remote);
  git('init', '--template=', '--initial-branch=main');
  git('remote', 'add', 'origin', `https://github.com/${repository}.git`);
  git('remote', 'set-url', '--push', 'origin', remote);
  return folder;
}

/**
 * The played person commits and pushes. Any branch but the one that the repository was begun on is worked on as coding
 * agents do: in a working copy of its own, which is removed after the push.
 */
export function commitAndPush(
  home: string,
  { repository, branch, commits }: PlayedPush,
  nowMs: number,
): void {
  if (!BRANCH_NAME.test(branch)) throw new Error('A branch is named like "fix/sign-in"');
  const folder = playedRepository(home, repository, nowMs);
  const git = playedGit(home, folder, nowMs);
  if (git('branch', '--list') === '') git('checkout', '-B', branch);
  const isApart = git('branch', '--show-current') !== branch;
  const workplace = isApart ? join(folder, '.agents', branch) : folder;
  if (isApart) {
    const isNew = git('branch', '--list', branch) === '';
    git('worktree', 'add', workplace, ...(isNew ? ['-b'] : []), branch);
  }
  const gitThere = playedGit(home, workplace, nowMs);
  for (const subject of commits) {
    appendFileSync(join(workplace, 'CHANGES.md'), `- ${subject}\n`);
    gitThere('add', 'CHANGES.md');
    gitThere('commit', `--message=${subject}`);
  }
  gitThere('push', 'origin', branch);
  if (isApart) git('worktree', 'remove', '--force', workplace);
}

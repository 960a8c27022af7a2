import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Environment, OsName, SystemTools } from '../platform/platform.ts';

const MAX_OUTPUT_BYTES = 8 * 1024 * 1024;

/** The `git` on a Mac's search path may be the system's stub, which opens a dialog that offers the developer tools. */
const MAC_GIT_PATHS = [
  '/Library/Developer/CommandLineTools/usr/bin/git',
  '/Applications/Xcode.app/Contents/Developer/usr/bin/git',
  '/opt/homebrew/bin/git',
  '/usr/local/bin/git',
];

const GIT_ENVIRONMENT: Environment = {
  // A question for credentials would hang until the time-out.
  GIT_TERMINAL_PROMPT: '0',
  GIT_ASKPASS: '',
  SSH_ASKPASS: '',
  GIT_OPTIONAL_LOCKS: '0',
  GIT_CONFIG_NOSYSTEM: '1',
  // Otherwise git might fetch a missing commit.
  GIT_NO_LAZY_FETCH: '1',
  GIT_ALLOW_PROTOCOL: '',
};

/** These settings win over the person's own, which would change what `git log` prints. */
const GIT_SETTINGS = ['log.showSignature=false', 'log.mailmap=false', 'i18n.logOutputEncoding=UTF-8'].flatMap(
  (setting) => ['-c', setting],
);

export interface GitAnswer {
  /** Null when git refused, and when it gave no answer. */
  output: string | null;
  /** False when git was ended or couldn't be started. The same question may be answered another time. */
  hasEnded: boolean;
}

/** Never rejects and never prompts. */
export type RunGit = (gitDir: string, args: readonly string[], timeoutMs: number) => Promise<GitAnswer>;

/**
 * The way to run this computer's git, or null where it has none that may be started.
 *
 * Any unpacked archive may hold a repository, whose settings name programs to start and files of other computers to
 * include. So git works in an empty repository of our own, and gets only the objects of the one that was found.
 */
export async function findGit(
  os: OsName,
  tools: Pick<SystemTools, 'exists' | 'run'>,
  emptyRepository: string,
): Promise<RunGit | null> {
  const program = os === 'darwin' ? MAC_GIT_PATHS.find((path) => tools.exists(path)) : 'git';
  if (!program) return null;
  await mkdir(join(emptyRepository, 'refs'), { recursive: true });
  await writeFile(join(emptyRepository, 'HEAD'), 'ref: refs/heads/main\n');
  return async function runGit(gitDir, args, timeoutMs) {
    const options = {
      timeoutMs,
      maxBytes: MAX_OUTPUT_BYTES,
      env: {
        ...GIT_ENVIRONMENT,
        GIT_OBJECT_DIRECTORY: join(gitDir, 'objects'),
        GIT_SHALLOW_FILE: join(gitDir, 'shallow'),
      },
    };
    const command = ['--git-dir', emptyRepository, ...GIT_SETTINGS, ...args];
    const result = await tools.run(program, command, options).catch(() => null);
    return { output: result?.code === 0 ? result.stdout : null, hasEnded: typeof result?.code === 'number' };
  };
}

/** Git was ended or couldn't be started, so what it was asked isn't known. */
export class GitUnanswered extends Error {}

/** Asks git about one repository. Null when git refuses. */
export type AskGit = (...args: string[]) => Promise<string | null>;

/** Whether the person has short forms for addresses, such as "gh:" for those of a code host. */
export const hasShortForms = async (ask: AskGit): Promise<boolean> =>
  (await ask('config', '--get-regexp', String.raw`^url\..*\.insteadof$`)) !== null;

/** The address of the remote "origin" as it is stored in the repository; empty where there is none. */
export async function originOf(ask: AskGit, gitDir: string): Promise<string> {
  const file = ['--file', join(gitDir, 'config'), '--no-includes'];
  return (await ask('config', ...file, '--get', 'remote.origin.url'))?.trim() ?? '';
}

/** The address without the person's short forms. Git asks nobody for it. */
export const writtenOut = async (ask: AskGit, url: string): Promise<string> =>
  (await ask('ls-remote', '--get-url', '--', url)) ?? url;

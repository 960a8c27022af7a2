import type { Environment, OsName, SystemTools } from '../platform/platform.ts';
import { SCAN_DEFAULTS } from './scanDefaults.ts';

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
  // Otherwise git would fetch a missing commit with whatever program the repository names.
  GIT_NO_LAZY_FETCH: '1',
  GIT_ALLOW_PROTOCOL: '',
};

/**
 * Any unpacked archive may hold a repository, whose configuration names programs. These settings win over it. As
 * arguments, since a git from before 2021 doesn't read settings from the environment.
 */
const GIT_SETTINGS = [
  'log.showSignature=false',
  // A repository can name a file of its index as the mailmap, and reading the index starts its file monitor.
  'log.mailmap=false',
  'core.fsmonitor=false',
  // For a git too old for GIT_NO_LAZY_FETCH, which would load bundles before it checks the allowed protocols.
  'fetch.bundleURI=',
  'core.hooksPath=/dev/null',
  'i18n.logOutputEncoding=UTF-8',
].flatMap((setting) => ['-c', setting]);

export interface GitAnswer {
  /** Null on every failure. */
  output: string | null;
  timedOut: boolean;
}

/** Never rejects and never prompts. */
export type RunGit = (gitDir: string, args: readonly string[]) => Promise<GitAnswer>;

/** The way to run this computer's git, or null where it has none that may be started. */
export function findGit(os: OsName, tools: Pick<SystemTools, 'exists' | 'run'>): RunGit | null {
  const program = os === 'darwin' ? MAC_GIT_PATHS.find((path) => tools.exists(path)) : 'git';
  if (!program) return null;
  return async function runGit(gitDir, args) {
    const options = {
      timeoutMs: SCAN_DEFAULTS.GIT_TIMEOUT_MS,
      maxBytes: MAX_OUTPUT_BYTES,
      env: GIT_ENVIRONMENT,
    };
    const command = ['--git-dir', gitDir, ...GIT_SETTINGS, ...args];
    const result = await tools.run(program, command, options).catch(() => null);
    return { output: result?.code === 0 ? result.stdout : null, timedOut: result?.timedOut === true };
  };
}

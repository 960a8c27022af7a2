import { posix } from 'node:path';
import { ONE_MINUTE_MS } from '@workmosaic/shared';
import type { SystemTools } from '../../platform/platform.ts';
import { executeCommand } from '../../utils/runCommand.ts';
import { claudeCode } from './agents/claudeCode.ts';
import { codex } from './agents/codex.ts';
import { CODING_AGENT_CONFIG } from './connector.ts';
import { SUBAGENTS_FOLDER } from './files.ts';

const { FILE_SCAN_THROTTLE_MS, SESSION_STICKY_TTL_SEC } = CODING_AGENT_CONFIG;
/** The distribution of an older listing may have stopped since. */
const FRESH_MS = 2 * FILE_SCAN_THROTTLE_MS;
const TIMEOUT_MS = 10_000;
/** Where Windows lists the distributions of a person. */
const DISTRIBUTIONS_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Lxss';
/** Without any, they are looked for so rarely. */
const NONE_INSTALLED_MS = 10 * ONE_MINUTE_MS;

/** Relative to the home, for the agents whose transcripts are all the `.jsonl` files there. */
const ROOTS = [claudeCode, codex].flatMap(({ slug, detectRoots }) =>
  detectRoots({ env: {}, home: '.', platform: 'linux' }).map((root) => ({ slug, root })),
);

const FIND_SCRIPT = [
  `cd ~ && pwd && find ${ROOTS.map(({ root }) => root).join(' ')} -name ${SUBAGENTS_FOLDER} -prune -o`,
  `-type f -name '*.jsonl' -mmin -${Math.ceil(SESSION_STICKY_TTL_SEC / 60)} -print 2>/dev/null; true`,
].join(' ');

interface ListedFile {
  slug: string;
  path: string;
}

/**
 * The recent transcripts inside the running Linux distributions of a Windows computer, listed in the background.
 * Windows reaches them only through a slow share, and touching a path there starts a stopped distribution.
 */
export class WslTranscripts {
  readonly #isEnabled: boolean;
  readonly #tools: Pick<SystemTools, 'run'>;
  #listing: ListedFile[] = [];
  #listedAt = Number.NEGATIVE_INFINITY;
  #inFlight: Promise<void> | undefined;
  #noneSince = Number.NEGATIVE_INFINITY;

  constructor(platform: string, tools: Pick<SystemTools, 'run'>) {
    this.#isEnabled = platform === 'win32';
    this.#tools = tools;
  }

  /** Answers the listing that is under way, if any. */
  refresh(now: number): Promise<void> | undefined {
    const isNoneInstalled = Math.abs(now - this.#noneSince) < NONE_INSTALLED_MS;
    if (this.#isEnabled && !isNoneInstalled && !this.#inFlight && this.#ageAt(now) >= FILE_SCAN_THROTTLE_MS) {
      this.#inFlight = this.#list(now).then((listing) => {
        this.#listing = listing;
        this.#listedAt = now;
        this.#inFlight = undefined;
      });
    }
    return this.#inFlight;
  }

  files(slug: string, now: number): string[] {
    return this.#freshListing(now).flatMap((file) => (file.slug === slug ? [file.path] : []));
  }

  has(path: string, now: number): boolean {
    return this.#freshListing(now).some((file) => file.path === path);
  }

  #freshListing(now: number): ListedFile[] {
    return this.#ageAt(now) <= FRESH_MS ? this.#listing : [];
  }

  /** A clock that was set back makes a listing old too. */
  #ageAt(now: number): number {
    return Math.abs(now - this.#listedAt);
  }

  async #list(now: number): Promise<ListedFile[]> {
    if (!(await this.#hasDistribution())) {
      this.#noneSince = now;
      return [];
    }
    // Decoding as UTF-16 loses no pair of bytes, whichever encoding they are in.
    const running = Buffer.from(await this.#run(['--list', '--running', '--quiet'], 'utf16le'), 'utf16le');
    const listing: ListedFile[] = [];
    for (const distro of parseDistroList(running)) {
      const output = await this.#run(['-d', distro, '-e', 'sh', '-c', FIND_SCRIPT], 'utf8');
      listing.push(...parseFindOutput(distro, output));
    }
    return listing;
  }

  /** Without one, `wsl.exe` is a mere stub that can offer to install WSL. */
  async #hasDistribution(): Promise<boolean> {
    const args = ['query', DISTRIBUTIONS_KEY];
    const output = await executeCommand(this.#tools, 'reg.exe', args, { timeoutMs: TIMEOUT_MS }).catch(
      () => '',
    );
    return /\\Lxss\\\{/i.test(output);
  }

  /** A command that fails answers nothing. */
  #run(args: string[], encoding: 'utf8' | 'utf16le'): Promise<string> {
    return executeCommand(this.#tools, 'wsl.exe', args, { timeoutMs: TIMEOUT_MS, encoding }).catch(() => '');
  }
}

export function isWslPath(path: string): boolean {
  return /^\\\\wsl(\$|\.localhost)\\/i.test(path);
}

export function parseDistroList(output: Buffer): string[] {
  const isWide = (output[0] === 0xff && output[1] === 0xfe) || output.includes(0);
  return linesOf(output.toString(isWide ? 'utf16le' : 'utf8'));
}

/** The first line is the home, each further one a file under it. */
export function parseFindOutput(distro: string, output: string): ListedFile[] {
  const [home, ...files] = linesOf(output);
  if (!home?.startsWith('/')) return [];
  return files.flatMap((file) => {
    const slug = ROOTS.find(({ root }) => file.startsWith(`${root}/`))?.slug;
    return slug ? [{ slug, path: `\\\\wsl$\\${distro}${posix.join(home, file).replaceAll('/', '\\')}` }] : [];
  });
}

/** Trimming takes a byte-order mark along. */
function linesOf(text: string): string[] {
  return text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
}

import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Environment, OsName, SystemTools, ToolOptions, ToolResult } from '../platform.ts';
import { createRealTools } from '../realTools.ts';
import { reportedApplication } from './reportedNames.ts';
import type { DesktopApplication, ScriptedDesktop } from './scriptedDesktop.ts';

export interface PlayedToolNeeds {
  desktop: ScriptedDesktop;
  /** The played computer's own. */
  env: Environment;
  /** Told of an address that a tool was asked to open. */
  showAddress(url: string): void;
}

/** Answers what the tool prints; one that throws ends with code 1 and the message. */
type PlayedTool = (args: readonly string[], needs: PlayedToolNeeds, options: ToolOptions) => string;

const APPLICATION_VERSION = '1.0';

const osascript: PlayedTool = (args, { desktop }) => {
  const script = args.join(' ');
  if (script.includes('get name of every application process')) {
    return `${[...desktop.applications.values()].map(processOf).join(', ')}\n`;
  }
  if (script.includes('get unix id of every application process')) {
    const processes = [...desktop.applications.values()].filter((each) => processOf(each) === args.at(-1));
    return `${processes.map(({ pid }) => pid).join(', ')}\n`;
  }
  const application = named(desktop, args.at(-1));
  if (script.includes('to quit')) askToQuit(desktop, application);
  else if (script.includes('to activate')) desktop.bringToFront(application);
  else throw new Error('The played system does not know this script');
  return '';
};

const processOf = ({ name }: Pick<DesktopApplication, 'name'>) =>
  reportedApplication('darwin', name).process ?? name;

const ps: PlayedTool = (args, { desktop }) => {
  if (args.includes('-p')) return `${executableOf(withPid(desktop, args.at(-1)))}\n`;
  const withPids = args.some((argument) => argument.includes('pid'));
  return linesOf(desktop, (each) => `${withPids ? `${each.pid} ` : ''}${executableOf(each)}`);
};

const open: PlayedTool = ([first, name, url], { desktop, showAddress }) => {
  if (first === '-a') desktop.bringToFront(named(desktop, name));
  const address = first === '-a' ? url : first;
  if (address) showAddress(address);
  return '';
};

const kill: PlayedTool = (args, { desktop }) => {
  const application = withPid(desktop, args.at(-1));
  // Signal 0 only asks whether the process is there.
  return args[0] === '-0' ? '' : end(desktop, [application]);
};

const pgrep: PlayedTool = (args, { desktop }) =>
  matching(desktop, args)
    .map(({ pid }) => `${pid}\n`)
    .join('');

const pkill: PlayedTool = (args, { desktop }) => end(desktop, matching(desktop, args));

const tasklist: PlayedTool = (args, { desktop }) => {
  const heading = args.includes('/nh') ? '' : '"Image Name","PID","Session Name","Session#","Mem Usage"\r\n';
  return heading + linesOf(desktop, ({ name, pid }) => `"${name}.exe","${pid}","Console","1","100,000 K"\r`);
};

const taskkill: PlayedTool = (args, { desktop }) => {
  const application = withPid(desktop, args[args.indexOf('/PID') + 1]);
  return args.includes('/F') ? end(desktop, [application]) : askToQuit(desktop, application);
};

const powershell: PlayedTool = (args, { desktop }) => {
  const script = args.join(' ');
  const pid = /Get-Process -Id (\d+)/.exec(script)?.[1];
  if (pid) return `${withPid(desktop, pid).path}\r\n`;
  if (script.includes('VersionInfo')) return `${APPLICATION_VERSION}\r\n`;
  throw new Error('The played system does not know this script');
};

const defaults: PlayedTool = () => `${APPLICATION_VERSION}\n`;

/** By the name of the program, without its folder and ending. */
const TOOLS: Record<OsName, Readonly<Record<string, PlayedTool>>> = {
  darwin: { osascript, ps, open, kill, pgrep, pkill, defaults },
  win32: { tasklist, taskkill, powershell },
  linux: { ps, kill, pgrep, pkill },
};

/**
 * The tools of a played computer: they list, open and end the applications of the scripted desktop, never a real
 * process, and one that isn't played is missing. Only `git` is the real one, with the played home as its own.
 */
export function createPlayedTools(needs: PlayedToolNeeds): SystemTools {
  const { desktop, env, showAddress } = needs;
  const real = createRealTools({ ...env, ...GIT_ENVIRONMENT });
  const toolOf = (program: string): PlayedTool | undefined =>
    Object.entries(TOOLS[desktop.os]).find(([name]) => name === nameOf(program))?.[1];

  const play = (program: string, args: readonly string[], options: ToolOptions): ToolResult => {
    const tool = toolOf(program);
    if (!tool) throw missing(program);
    try {
      return { code: 0, timedOut: false, stdout: tool(args, needs, options), stderr: '' };
    } catch (error) {
      return { code: 1, timedOut: false, stdout: '', stderr: (error as Error).message };
    }
  };

  return {
    exists: (program) => isGit(program) || toolOf(program) !== undefined,
    async run(program, args, options = {}) {
      if (isGit(program)) return real.run('git', args, options);
      // No real tool has its effect within the call that starts it.
      await nextTurn();
      return play(program, args, options);
    },
    runSync: (program, args, options = {}) =>
      isGit(program) ? real.runSync('git', args, options) : play(program, args, options),
    async launch(program, [url]) {
      const application = desktop.byPath(program);
      if (!application) throw missing(program);
      desktop.bringToFront(application);
      if (url) showAddress(url);
    },
  };
}

/** What the real `git` needs of the real machine, and no configuration of that machine. */
export const GIT_ENVIRONMENT = {
  PATH: process.env.PATH,
  SystemRoot: process.env.SystemRoot,
  GIT_CONFIG_NOSYSTEM: '1',
};

const nameOf = (program: string) => program.replace(/^.*[\\/]/, '').replace(/\.exe$/i, '');
const isGit = (program: string) => nameOf(program) === 'git';
const missing = (program: string) => Object.assign(new Error(`spawn ${program} ENOENT`), { code: 'ENOENT' });

function executableOf({ path, name }: DesktopApplication): string {
  return path.endsWith('.app') ? `${path}/Contents/MacOS/${processOf({ name })}` : path;
}

function linesOf(desktop: ScriptedDesktop, lineOf: (application: DesktopApplication) => string): string {
  return [...desktop.applications.values()].map((each) => `${lineOf(each)}\n`).join('');
}

/** At least one, or the tool fails. */
function found(desktop: ScriptedDesktop, fits: (application: DesktopApplication) => boolean) {
  const applications = [...desktop.applications.values()].filter(fits);
  if (applications.length === 0) throw new Error('No such application or process');
  return applications;
}

const named = (desktop: ScriptedDesktop, wanted = '') =>
  found(desktop, ({ name }) => name.toLowerCase() === wanted.toLowerCase())[0];

const withPid = (desktop: ScriptedDesktop, wanted = '') =>
  found(desktop, ({ pid }) => String(pid) === wanted)[0];

/** The last argument is a pattern: with `-f` for the command line, with `-x` for all of it. */
function matching(desktop: ScriptedDesktop, args: readonly string[]): DesktopApplication[] {
  const options = args.slice(0, -1);
  const pattern = new RegExp(options.includes('-x') ? `^(?:${args.at(-1)})$` : `${args.at(-1)}`);
  return found(desktop, (each) => pattern.test(options.includes('-f') ? executableOf(each) : each.name));
}

function askToQuit(desktop: ScriptedDesktop, application: DesktopApplication): string {
  if (application.refusesToQuit) throw new Error(`${application.name} refused to quit`);
  return end(desktop, [application]);
}

function end(desktop: ScriptedDesktop, applications: readonly DesktopApplication[]): string {
  for (const { name } of applications) desktop.quit(name);
  return '';
}

import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Environment, OsName, SystemTools, ToolOptions, ToolResult } from '../platform.ts';
import { createRealTools } from '../realTools.ts';
import { reportedApplication } from './reportedNames.ts';
import { type DesktopApplication, isHosted, type ScriptedDesktop, WINDOW_HOST } from './scriptedDesktop.ts';

export interface PlayedToolNeeds {
  desktop: ScriptedDesktop;
  /** The played computer's own. */
  env: Environment;
  /** Told of an address that a tool was asked to open. */
  showAddress(url: string): void;
}

/**
 * Answers what the tool prints, some only once a person has answered a question; one that throws ends with code 1 and
 * the message.
 */
type PlayedTool = (
  args: readonly string[],
  needs: PlayedToolNeeds,
  options: ToolOptions,
) => string | Promise<string>;

const APPLICATION_VERSION = '1.0';
const QUESTION = 'Save changes?';

const osascript: PlayedTool = (args, { desktop }) => {
  const script = args.join(' ');
  if (!desktop.granted.automation && !script.includes('to activate')) {
    throw new Error('execution error: Not authorized to send Apple events to the application. (-1743)');
  }
  if (script.includes('get name of every application process')) {
    return `${[...desktop.applications.values()].map(processOf).join(', ')}\n`;
  }
  if (script.includes('get unix id of every application process')) {
    const processes = [...desktop.applications.values()].filter((each) => processOf(each) === args.at(-1));
    return `${processes.map(({ pid }) => pid).join(', ')}\n`;
  }
  const application = named(desktop, args.at(-1));
  if (script.includes('to quit'))
    return askToQuit(desktop, application) ? '' : answerOf(desktop, application);
  if (script.includes('to activate')) desktop.bringToFront(application);
  else throw new Error('The played system does not know this script');
  return '';
};

const processOf = ({ name }: Pick<DesktopApplication, 'name'>) =>
  reportedApplication('darwin', name).process ?? name;

const ps: PlayedTool = (args, { desktop }) => {
  if (args.includes('-p')) return `${executableOf(withPid(desktop, args.at(-1)))}\n`;
  const withPids = args.some((argument) => argument.includes('pid'));
  const lineOf = (pid: number, path: string) => `${withPids ? `${pid} ` : ''}${path}`;
  // The system's own first process is always there.
  return `${lineOf(1, '/sbin/launchd')}\n${linesOf(desktop, (each) => lineOf(each.pid, executableOf(each)))}`;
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
  const hosted = [...desktop.applications.values()].filter(isHosted);
  const host = hosted.length > 0 ? [{ image: `${WINDOW_HOST.name}.exe`, pid: WINDOW_HOST.pid }] : [];
  const programs = [...desktop.applications.values()].map(({ name, pid }) => ({ image: `${name}.exe`, pid }));
  // Windows' own are always there.
  const tasks = [{ image: 'System', pid: 4 }, ...host, ...programs];
  const heading = args.includes('/nh') ? '' : '"Image Name","PID","Session Name","Session#","Mem Usage"\r\n';
  const lines = tasks.map(({ image, pid }) => `"${image}","${pid}","Console","1","100,000 K"\r\n`);
  // It prints in the console's code page, which nobody reads as such.
  return (heading + lines.join('')).replace(/[^\0-\x7f]/g, '\ufffd');
};

const taskkill: PlayedTool = (args, { desktop }) => {
  const pid = args[args.indexOf('/PID') + 1];
  const isForced = args.includes('/F');
  const applications = pid === String(WINDOW_HOST.pid) ? found(desktop, isHosted) : [withPid(desktop, pid)];
  const refuse = (reason: string) => {
    throw new Error(`ERROR: The process with PID ${pid} could not be terminated.\r\nReason: ${reason}\r\n`);
  };
  if (applications.some(({ isElevated }) => isElevated)) refuse('Access is denied.');
  // Most applications are built on Chromium, whose further processes have no windows to close.
  if (args.includes('/T') && !isForced)
    refuse('One or more child processes of this process were still running.');
  if (isForced) return end(desktop, applications);
  for (const application of applications) askToQuit(desktop, application);
  return `SUCCESS: Sent termination signal to the process with PID ${pid}.\r\n`;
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
export function createPlayedTools(needs: PlayedToolNeeds): SystemTools & { isRunning(): boolean } {
  const { desktop, env, showAddress } = needs;
  let running = 0;
  const real = createRealTools({ ...env, ...GIT_ENVIRONMENT });
  const toolOf = (program: string): PlayedTool | undefined =>
    Object.entries(TOOLS[desktop.os]).find(([name]) => name === nameOf(program))?.[1];

  const play = (program: string, args: readonly string[], options: ToolOptions) => {
    const tool = toolOf(program);
    if (!tool) throw missing(program);
    const printed = (stdout: string): ToolResult => ({ code: 0, timedOut: false, stdout, stderr: '' });
    const failed = ({ message }: Error): ToolResult => ({ ...printed(''), code: 1, stderr: message });
    try {
      const output = tool(args, needs, options);
      return typeof output === 'string' ? printed(output) : output.then(printed, failed);
    } catch (error) {
      return failed(error as Error);
    }
  };

  return {
    /** They take real time, which a played clock has to wait for; a person's answer takes played time. */
    isRunning: () => running > 0,
    exists: (program) => isGit(program) || toolOf(program) !== undefined,
    async run(program, args, options = {}) {
      running++;
      try {
        if (isGit(program)) return await real.run('git', args, options);
        // No real tool has its effect within the call that starts it.
        await nextTurn();
        return play(program, args, options);
      } finally {
        running--;
      }
    },
    runSync: (program, args, options = {}) =>
      isGit(program) ? real.runSync('git', args, options) : (play(program, args, options) as ToolResult),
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

/** False when it asks whether to save, and stays until somebody has answered. */
function askToQuit(desktop: ScriptedDesktop, { name, hasUnsavedWork }: DesktopApplication): boolean {
  if (hasUnsavedWork) desktop.place({ name, title: QUESTION });
  else desktop.quit(name);
  return !hasUnsavedWork;
}

/** Settles once the person has let it end, or goes on with it. */
function answerOf(desktop: ScriptedDesktop, { name }: DesktopApplication): Promise<string> {
  return new Promise((letEnd, cancelled) => {
    const stop = desktop.on('changed', () => {
      const application = desktop.applications.get(name);
      if (application?.title === QUESTION) return;
      stop();
      if (application) cancelled(new Error(`execution error: ${name} got an error: User canceled. (-128)`));
      else letEnd('');
    });
  });
}

function end(desktop: ScriptedDesktop, applications: readonly DesktopApplication[]): string {
  for (const { name } of applications) desktop.quit(name);
  return '';
}

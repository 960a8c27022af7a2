import { win32 } from 'node:path';
import { parseJson } from '@workmosaic/shared';
import type { OsName, SystemTools } from '../platform/platform.ts';
import { isSameApp, isWellKnownApp } from '../sensing/index.ts';
import { executeCommand, runPowershell } from '../utils/runCommand.ts';

export interface Process {
  pid: number;
  parentPid: number;
  /** The program's whole path, or its file's name where nobody may know more. */
  path: string;
  /** What the program's file says of its maker. Only Windows tells this and what follows. */
  maker: string;
  hasWindow: boolean;
  /** Whether its window answers the system. */
  responds: boolean;
}

/** Without the services, which run in a session of their own. */
const LIST_WINDOWS_PROCESSES = `
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$shown = @{}; Get-Process | ForEach-Object { $shown[[int]$_.Id] = $_ }
$makers = @{ '' = '' }
ConvertTo-Json -Compress @(Get-CimInstance Win32_Process | Where-Object { $_.SessionId -gt 0 } | ForEach-Object {
  $path = [string]$_.ExecutablePath; $one = $shown[[int]$_.ProcessId]
  if (-not $makers.ContainsKey($path)) {
    $makers[$path] = [string](Get-Item -LiteralPath $path -ErrorAction SilentlyContinue).VersionInfo.CompanyName
  }
  [pscustomobject]@{
    pid = $_.ProcessId; parentPid = $_.ParentProcessId; maker = $makers[$path]
    path = $(if ($path) { $path } else { $_.Name })
    hasWindow = [bool]($one -and $one.MainWindowHandle -ne 0); responds = [bool](-not $one -or $one.Responding)
  }
})`;
/** Each window that hangs holds the list up for some seconds. */
const LIST_LIMIT_MS = 60_000;

/** The processes of the person's session. Null where the system doesn't tell. */
export async function listProcesses(os: OsName, tools: Pick<SystemTools, 'run'>): Promise<Process[] | null> {
  const options = { timeoutMs: LIST_LIMIT_MS };
  const output = await (os === 'win32'
    ? runPowershell(tools, LIST_WINDOWS_PROCESSES, options)
    : executeCommand(tools, 'ps', ['-axo', 'pid=,ppid=,comm='], options)
  ).catch(() => '');
  const processes = os === 'win32' ? parseJson(output.trim()) : readUnixList(output);
  return Array.isArray(processes) && processes.length > 0 ? processes : null;
}

const readUnixList = (output: string): Process[] =>
  [...output.matchAll(/^\s*(\d+)\s+(\d+)\s+(.+)$/gm)].map(([, pid, parentPid, path]) => ({
    ...{ pid: Number(pid), parentPid: Number(parentPid), path },
    ...{ maker: '', hasWindow: false, responds: true },
  }));

/**
 * The processes that make up one application with these: what started them, and would start them anew, and what they
 * started. Another application's are none of them, though the one started the other.
 */
export function wholeApplication(running: readonly Process[], own: readonly Process[]): Process[] {
  const whole = new Set(own);
  // A set also walks through what is added on the way.
  for (const member of whole)
    for (const other of running)
      if ((other.pid === member.parentPid || other.parentPid === member.pid) && belongTogether(other, member))
        whole.add(other);
  return [...whole];
}

/** On a Mac the name of the application, since everything that it brings along lies in its bundle. */
const programName = ({ path }: Process) =>
  win32.basename(/^(.+?)\/Contents\//.exec(path)?.[1] ?? path).replace(/\.app$/, '');

function belongTogether(other: Process, member: Process): boolean {
  const [name, memberName] = [programName(other), programName(member)];
  if (other.path === member.path || isSameApp(name, memberName)) return true;
  const isOfSameMaker = other.maker !== '' && other.maker === member.maker;
  return isOfSameMaker && !other.hasWindow && !isWellKnownApp(name) && areNested(other.path, member.path);
}

/** The folder of Windows itself holds many applications, and what they all need. */
const isOfSystem = (path: string) => /^\w:\\windows\\/i.test(path);

function areNested(...paths: [string, string]): boolean {
  const [outer, inner] = paths
    .map((path) => win32.normalize(`${win32.dirname(path).toLowerCase()}/`))
    .sort((a, b) => a.length - b.length);
  return inner.startsWith(outer) && !isOfSystem(outer);
}

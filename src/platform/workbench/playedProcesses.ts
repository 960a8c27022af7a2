import { reportedApplication, starterOf } from './reportedNames.ts';
import { type DesktopApplication, isHosted, type ScriptedDesktop, WINDOW_HOST } from './scriptedDesktop.ts';

/** What starts whatever a person opens: always there, and ended by nobody. */
const SHELL = {
  darwin: { pid: 1, path: '/sbin/launchd' },
  win32: { pid: WINDOW_HOST.pid - 2, path: 'C:\\Windows\\explorer.exe' },
};

/** Every process of the person's session, with what the system's tools tell of it. */
export function processesOn(desktop: ScriptedDesktop) {
  const shell = SHELL[desktop.os === 'win32' ? 'win32' : 'darwin'];
  const host = { pid: WINDOW_HOST.pid, path: `C:\\Windows\\${WINDOW_HOST.name}.exe` };
  const applications = [...desktop.applications.values()];
  const ofSystem = [shell, ...(applications.some(isHosted) ? [host] : [])].map((process) => ({
    ...process,
    ...{ parentPid: 0, maker: '', hasWindow: true, responds: true },
  }));
  return [
    ...ofSystem,
    ...applications.flatMap((application) => processesOf(desktop, application, shell.pid)),
  ];
}

function processesOf(desktop: ScriptedDesktop, application: DesktopApplication, shellPid: number) {
  const { name, pid, starterPid, isInTray, hangs } = application;
  const [maker] = (reportedApplication(desktop.os, name).place ?? name).split('/');
  const own = {
    ...{ pid, parentPid: starterPid ?? shellPid, path: executableOf(desktop, application), maker },
    ...{ hasWindow: !isInTray && !isHosted(application), responds: !hangs },
  };
  const starterPath = starterOf(desktop.os, application);
  if (!starterPid || !starterPath) return [own];
  const starter = { pid: starterPid, parentPid: shellPid, path: starterPath, maker };
  return [{ ...starter, hasWindow: false, responds: true }, own];
}

export function executableOf({ os }: ScriptedDesktop, { path, name }: DesktopApplication): string {
  return path.endsWith('.app')
    ? `${path}/Contents/MacOS/${reportedApplication(os, name).process ?? name}`
    : path;
}

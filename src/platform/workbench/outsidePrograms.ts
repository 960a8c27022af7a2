import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import type { ShellHost } from '../platform.ts';
import type { Desk } from './desk.ts';
import type { ScriptedDesktop } from './scriptedDesktop.ts';

const openers: Partial<Record<NodeJS.Platform, [string, ...string[]]>> = {
  darwin: ['open'],
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
};

export interface ShellNeeds {
  desk: Desk;
  desktop: ScriptedDesktop;
  headless: boolean;
  environment: NodeJS.ProcessEnv;
}

/**
 * Opens addresses and files with the programs of the machine the workbench runs on. Where nobody sees them, and
 * for applications that are only on the scripted desktop, the control page shows what would have opened.
 */
export function createShell({ desk, desktop, headless, environment }: ShellNeeds): ShellHost {
  const open = (target: string) => (headless ? Promise.resolve() : openWithSystem(target, environment));
  return {
    async openExternal(url) {
      desk.handOut('address', url);
      await open(url);
    },
    async openPath(path) {
      const application = desktop.byPath(path);
      if (application) {
        desktop.bringToFront(application);
        return '';
      }
      if (!existsSync(path)) return `Nothing is there: ${path}`;
      desk.handOut('file', path);
      return open(path).then(
        () => '',
        (error: Error) => error.message,
      );
    },
    revealFile(path) {
      desk.handOut('folder', path);
      open(dirname(path)).catch(() => undefined);
    },
  };
}

function openWithSystem(target: string, env: NodeJS.ProcessEnv): Promise<void> {
  const [command, ...args] = openers[process.platform] ?? ['xdg-open'];
  return new Promise((resolve, reject) => {
    const opener = spawn(command, [...args, target], { stdio: 'ignore', detached: true, env });
    opener.on('error', reject);
    opener.on('exit', (code) => {
      // The Windows opener's exit code says nothing.
      if (code === 0 || process.platform === 'win32') resolve();
      else reject(new Error(`${command} could not open ${target}`));
    });
    opener.unref();
  });
}

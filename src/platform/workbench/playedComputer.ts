import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { OsName } from '../platform.ts';
import { Desk } from './desk.ts';
import { createInstaller, roamingOf } from './installedApplications.ts';
import { NetworkCable } from './network.ts';
import { ScriptedDesktop } from './scriptedDesktop.ts';
import { placeStarterApplications } from './starterApplications.ts';
import { installSystemTools } from './systemTools.ts';

export interface PlayedComputerOptions {
  os: OsName;
  dataFolder: string;
  clock?: { now(): number };
  /** Another program runs here already, in a computer of its own: this one only leaves it a message. */
  isTaken: boolean;
}

/**
 * The computer around this process, as far as a process finds one by itself: the person's home with their
 * applications, the system's tools, the network, the time zone.
 */
export function createPlayedComputer({ os, dataFolder, clock, isTaken }: PlayedComputerOptions) {
  const home = join(dataFolder, 'home');
  const desktop = new ScriptedDesktop(os, clock, createInstaller(os, home));
  const desk = new Desk();
  const environment = { ...process.env };
  const cable = new NetworkCable();
  if (!isTaken) {
    placeStarterApplications(desktop);
    mkdirSync(join(home, 'Downloads'), { recursive: true });
  }
  const removeTools = isTaken ? null : installSystemTools(join(dataFolder, 'tools'), desktop, desk);
  if (process.platform !== 'win32' && os === 'win32') process.env.APPDATA = roamingOf(home);
  desktop.on('network', (online) => cable.plug(online));
  desktop.on('timeZone', (timeZone) => {
    process.env.TZ = timeZone;
  });

  return {
    desktop,
    desk,
    home,
    /** The real computer's environment, for what belongs to it and not to the played one. */
    environment,
    /** Leaves this process as it was found. */
    remove(): void {
      removeTools?.();
      cable.remove();
      for (const name of ['APPDATA', 'TZ']) {
        if (environment[name] === undefined) delete process.env[name];
        else process.env[name] = environment[name];
      }
    },
  };
}

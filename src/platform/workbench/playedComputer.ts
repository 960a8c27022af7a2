import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { OsName } from '../platform.ts';
import { Desk } from './desk.ts';
import { createInstaller } from './installedApplications.ts';
import { NetworkCable } from './network.ts';
import { playedHome } from './playedHome.ts';
import { ScriptedDesktop } from './scriptedDesktop.ts';
import { placeStarterApplications } from './starterApplications.ts';
import { createPlayedTools } from './systemTools.ts';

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
  const { env, paths } = playedHome(os, home);
  const cable = new NetworkCable();
  if (!isTaken) {
    placeStarterApplications(desktop);
    mkdirSync(paths.downloads, { recursive: true });
  }
  desktop.on('network', (online) => cable.plug(online));

  return {
    desktop,
    desk,
    home: { env, paths },
    tools: createPlayedTools({ desktop, env, showAddress: (url) => desk.handOut('address', url) }),
    /** The real computer's environment, for what belongs to it and not to the played one. */
    environment,
    /** Leaves this process as it was found. */
    remove(): void {
      cable.remove();
      if (environment.TZ === undefined) delete process.env.TZ;
      else process.env.TZ = environment.TZ;
    },
  };
}

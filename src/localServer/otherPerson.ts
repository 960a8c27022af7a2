import type { OsName, SystemTools } from '../platform/platform.ts';

/** An extension that looks for the program waits for each port only so long. */
const LONGEST_LOOK_MS = 1500;

export interface PeopleSource {
  os: OsName;
  tools: Pick<SystemTools, 'run'>;
}

/** The two ports of a connection within this machine. */
interface Connection {
  localPort?: number;
  remotePort?: number;
}

/**
 * Whether the program at the other end of a connection belongs to somebody else who is signed in to this computer:
 * every program of the machine reaches the same loopback. False also where the system doesn't tell.
 */
export async function isSomebodyElses(
  { localPort, remotePort }: Connection,
  { os, tools }: PeopleSource,
): Promise<boolean> {
  const print = async (tool: string, ...args: string[]) =>
    (await tools.run(tool, args, { timeoutMs: LONGEST_LOOK_MS })).stdout;
  const [ours, theirs] = [`127.0.0.1:${localPort}`, `127.0.0.1:${remotePort}`];
  try {
    if (os === 'darwin') {
      // It lists only what belongs to the person who runs it.
      const ends = (await print('lsof', '-nP', `-iTCP:${remotePort}`, '-Fn')).split('\n');
      return ends.includes(`n${ours}->${theirs}`) && !ends.includes(`n${theirs}->${ours}`);
    }
    if (os !== 'win32') return false;
    const [connections, processes] = await Promise.all([
      print('netstat', '-ano', '-p', 'TCP'),
      print('tasklist', '/fo', 'csv', '/nh'),
    ]);
    const rows = connections.split('\n').map((line) => line.trim().split(/\s+/));
    const sessionAt = (from: string, to: string) => {
      const pid = rows.find(([, local, foreign]) => local === from && foreign === to)?.at(-1);
      return processes
        .split('\n')
        .map((line) => line.split('","'))
        .find(([, id]) => id === pid)?.[3];
    };
    const [own, other] = [sessionAt(ours, theirs), sessionAt(theirs, ours)];
    return own !== undefined && other !== undefined && own !== other;
  } catch {
    return false;
  }
}

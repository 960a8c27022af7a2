import { ONE_MINUTE_MS } from '@workmosaic/shared';
import type { OsName, Stop } from '../platform/platform.ts';
import type { NativeReaders } from '../sensing/index.ts';
import type { Clock } from '../utils/timers.ts';

const TICK_MS = 5000;
const HEARTBEAT_MS = ONE_MINUTE_MS;

type AudioPresence = NativeReaders['audioPresence'];
type Holder = ReturnType<AudioPresence['micHolders']>[number] & { audible: boolean };

interface CaptureSession {
  held: boolean;
  pid: number;
  image: string;
  state: unknown;
  muted: boolean;
  peak: number;
  endpoint: string;
  rootImage: string;
  rootPid: number;
  /** From the process up to its application. */
  chain: { image: string; pid: number }[];
}

export interface MicProbeNeeds {
  os: OsName;
  osRelease: string;
  audioPresence: AudioPresence;
  /** Only the add-on for Windows has it. */
  debugMicSessions?(): { ms: number; sessions: CaptureSession[] };
  clock: Clock;
  print(line: string): void;
}

/** Prints who holds the microphone whenever that changes, to be read beside a real call. Fails without the add-on. */
export function startMicProbe({
  os,
  osRelease,
  audioPresence,
  debugMicSessions,
  clock,
  print,
}: MicProbeNeeds): Stop {
  if (!audioPresence.available) {
    const needed =
      os === 'win32'
        ? 'a built addon and a working WASAPI device enumerator (check Smart App Control)'
        : 'macOS 14.4+ and a built addon';
    throw new Error(`micProbe: audio-presence addon unavailable (${os} ${osRelease}); needs ${needed}`);
  }
  print('micProbe: polling every 5s, heartbeat every 60s, Ctrl-C to stop');
  let last: { key: string; at: number } | undefined;

  function tick(): void {
    const holders = audioPresence
      .micHolders()
      .map((holder) => ({ ...holder, audible: audioPresence.isAppAudible(holder.pid) }))
      .sort((a, b) => a.pid - b.pid);
    const key = JSON.stringify(holders.map(({ pid, audible }) => [pid, audible]));
    const at = clock.now();
    if (last?.key === key && at - last.at < HEARTBEAT_MS) return;
    const tag = last === undefined ? 'START' : last.key === key ? 'HB' : 'CHANGE';
    last = { key, at };
    const listed = holders.map(describeHolder).join(' ; ') || 'none';
    print(`${new Date(at).toISOString()} ${tag.padEnd(6)} holders=${holders.length}: ${listed}`);
    if (tag === 'HB' || !debugMicSessions) return;
    const { ms, sessions } = debugMicSessions();
    print(`  capture walk ${ms.toFixed(1)}ms, ${sessions.length} session(s)`);
    for (const session of sessions) print(describeSession(session));
  }

  tick();
  return clock.every(TICK_MS, tick);
}

function describeHolder({ pid, name, bundleId, responsiblePid, responsibleName, audible }: Holder): string {
  const bundle = bundleId ? ` (${bundleId})` : '';
  const app =
    responsiblePid > 0 && responsiblePid !== pid ? ` -> app ${responsiblePid} ${responsibleName || '?'}` : '';
  return `${pid} ${name || bundleId || '?'}${bundle}${app} audible=${audible}`;
}

function describeSession(session: CaptureSession): string {
  const { held, pid, image, state, muted, peak, endpoint, rootImage, rootPid, chain } = session;
  return [
    `  ${held ? 'HELD' : 'idle'} ${pid} ${image} state=${state} muted=${muted} peak=${peak.toFixed(3)}`,
    `mic="${endpoint}" app=${rootImage}:${rootPid}`,
    `chain=${chain.map((link) => `${link.image}:${link.pid}`).join(' < ')}`,
  ].join(' ');
}

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { LOCAL_BACKEND_PORT } from '@workmosaic/shared';
import { startDayBackend } from '../days/player/backend.ts';
import { endingAt } from '../days/player/endingAt.ts';
import { playEvents } from '../days/player/playDay.ts';
import { readRecordedDay } from '../days/player/recordedDay.ts';
import { InstanceLock } from '../src/platform/workbench/instanceLock.ts';

/**
 * Plays a recorded week, shifted to end now, into a folder of its own, and opens the program on it. The backend that
 * served the week goes on serving the program.
 */
const root = resolve(import.meta.dirname, '..');
const { positionals } = parseArgs({ allowPositionals: true });
const folder = join(resolve(process.env.DEMO_DATA ?? join(root, '.data')), 'demo');
const say = (text: string) => void process.stdout.write(`${text}\n`);

if (existsSync(folder)) {
  const lock = new InstanceLock(folder);
  if (!lock.hold()) {
    say('The demo is running already.');
    process.exit(1);
  }
  lock.release();
  rmSync(folder, { recursive: true });
}

const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
const week = endingAt(
  readRecordedDay(positionals[0] ?? join(root, 'days', 'week.json')),
  new Date(),
  timeZone,
);
const weekday = new Intl.DateTimeFormat('en', { weekday: 'long' });
let playedMs: number | null = week.start;
const serveAt = (port: number) => startDayBackend(week, folder, () => playedMs ?? Date.now(), { port });
// The pages know only the usual port; where another program's backend has it, their support chat talks to that one.
const backend = await serveAt(LOCAL_BACKEND_PORT).catch(() => serveAt(0));

say('Playing a working week through the program…');
if (!process.env.DEBUG) console.log = console.warn = console.error = () => undefined;
let shownDay = -1;
const player = await playEvents(week, join(folder, 'colleagues'), {
  backend,
  folder,
  installsApplications: true,
  onTimePasses(untilMs) {
    playedMs = untilMs;
    const day = new Date(untilMs).getDay();
    if (day !== shownDay) say(`  ${weekday.format(untilMs)}`);
    shownDay = day;
  },
});
await player.quit();
playedMs = null;

// The player has named its backend in this process's environment.
const env = { ...process.env, WORKBENCH_DATA: folder, WORKBENCH_OS: week.platform };
const program = spawn(process.execPath, [join(root, 'scripts', 'start.mjs')], { env, stdio: 'inherit' });
// The terminal sends its interrupt to both; the backend has to outlive the program's last words.
process.on('SIGINT', () => undefined);
process.on('SIGTERM', () => program.kill());
const [code] = await once(program, 'exit');
await backend.stop();
process.exit(code ?? 1);

import { join } from 'node:path';
import { messageOf } from '@workmosaic/shared';
import { calendarBlocks, type ShownBlock } from '../player/calendarBlocks.ts';
import { DayPlayer } from '../player/dayPlayer.ts';
import { givenOptions } from '../player/givenOptions.ts';
import { select } from '../player/keptFacts.ts';
import { momentWriter, readMoment } from '../player/moment.ts';
import type { BackendAddress } from '../player/network.ts';
import type { Setting } from '../player/recordedDay.ts';
import { type Rename, renameTask } from './renames.ts';
import type { Move } from './script.ts';

export interface RandomLifeOptions {
  day: Setting;
  endMs: number;
  moves: Move[];
  /** The move with which this life begins. */
  first: number;
  /** The program's files. */
  folder: string;
  home: string;
  /** As in an interrupted day: how far it got, and the last visit that it heard of. */
  moment: string;
  reported: string;
  backend: BackendAddress;
  /** Everybody who signs in on this day. */
  accounts: string[];
  /** The program isn't ended, whatever the moves say. */
  staysOn: boolean;
}

export type RandomLifeMessage =
  | { settled: Record<string, string>; isRenamed: boolean }
  | { renamed: Rename }
  | { shown: ShownBlock[]; account: string }
  | { forTeam: string; account: string }
  | { problem: string };

const LOOK_EVERY_MS = 10 * 60_000;
const COMING_BACK_MS = 30_000;
const EVENING_MS = 40 * 60_000;

/** The program on a random day, from one start to its next end. */
const { day, endMs, moves, first, folder, home, moment, reported, backend, accounts, staysOn } =
  givenOptions<RandomLifeOptions>();
const tell = (message: RandomLifeMessage) =>
  new Promise((sent) => process.send!(message, undefined, undefined, sent));
process.once('disconnect', () => process.exit(1));
if (!process.env.DEBUG) console.log = console.warn = console.error = () => undefined;
const start = moves[first];
const tellMoment = momentWriter(moment);
const player = new DayPlayer(day, {
  account: 'starts' in start ? start.starts : undefined,
  folder,
  home,
  backend,
  onTimePasses: tellMoment,
  onVisitReported: momentWriter(reported),
});

function finalRows() {
  return select<{ id: string; title: string }>(
    join(folder, 'task-events.sqlite'),
    `SELECT id, user_id, title, occurred_at, inference_window, duration_minutes, active_seconds, surfaces
     FROM task_events WHERE settled = 1`,
  );
}

/** Nobody but the person may change a row that is final. */
async function tellSettled({ isRenamed = false } = {}): Promise<void> {
  const settled = Object.fromEntries(finalRows().map((row) => [row.id, JSON.stringify(row)]));
  await tell({ settled, isRenamed });
}

let toldMs = 0;
/** What would leave now in a bug report, and what a team would get. Takes none of the day's time. */
async function tellWhatLeaves(): Promise<void> {
  const { program, clock } = player;
  const settings = program?.services.settingsManager?.getSettings();
  const account = program?.services.authManager?.getCurrentUser()?.email;
  const places = [settings?.tracking_excluded_apps, settings?.tracking_excluded_sites].flat();
  if (!program || !account || places.length === 0 || clock.now() - toldMs < LOOK_EVERY_MS) return;
  toldMs = clock.now();
  await program.ask('diagnostics:submitReport', { tester_text: 'Something is wrong' });
  await tell({ forTeam: JSON.stringify(await program.ask('teams:getPreview')), account });
}

async function passUntil(untilMs: number): Promise<void> {
  for (let ms = player.recordedNow(); player.program && ms < untilMs; ms = player.recordedNow()) {
    await player.passUntil(Math.min(untilMs, ms + LOOK_EVERY_MS));
    await tellSettled();
    await tellWhatLeaves();
  }
  await player.passUntil(untilMs);
}

async function signIn(email: string): Promise<void> {
  if ((await player.program!.signIn(email)) === null) throw new Error(`${email} could not sign in`);
}

async function rename(from: string, to: string): Promise<void> {
  const finalTitles = () => new Map(finalRows().map(({ id, title }) => [id, title]));
  const { problem, rename: renamed } = await renameTask(player, finalTitles, { from, to });
  if (problem) await tell({ problem });
  if (renamed) await tell({ renamed });
  await tellSettled({ isRenamed: true });
}

async function live(): Promise<void> {
  for (const [index, move] of moves.entries()) {
    await passUntil(move.atMs);
    if ('starts' in move) {
      if (index !== first) continue;
      // The backend's clock still stands where the last life ended.
      tellMoment(move.atMs);
      await player.begin({ reportedUntilMs: readMoment(reported) });
    } else if ('ends' in move) {
      if (index < first || staysOn) continue;
      await tellSettled();
      if (move.ends === 'killed') process.kill(process.pid, 'SIGKILL');
      await player.quit();
      process.exit();
    } else if ('signsIn' in move) {
      if (index > first) await signIn(move.signsIn);
    } else if ('renames' in move) {
      if (index > first) await rename(move.renames, move.to);
    } else {
      const { prompt, ...others } = move.does;
      await player.happen(index < first ? others : move.does);
    }
  }
  await passUntil(endMs);
  // Each comes back once more, and then leaves the program time to finish. What waits for a pause's end has to be there.
  await player.ask('tracking:resume');
  for (const account of accounts) {
    await player.happen({ focus: { app: 'Calculator' }, input: true });
    await player.ask('auth:signOut');
    await signIn(account);
    await passUntil(player.recordedNow() + COMING_BACK_MS);
    await player.happen({ input: false });
    await passUntil(player.recordedNow() + EVENING_MS);
    const recorded = { fromMs: day.start, toMs: endMs, timezone: day.timezone };
    await tell({ shown: await calendarBlocks(player, recorded), account });
  }
  await tellSettled();
  await player.quit();
  process.exit();
}

live().catch(async (error) => {
  await tell({ problem: error instanceof Error ? `${error.stack}` : messageOf(error) });
  process.exit();
});

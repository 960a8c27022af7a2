import { ONE_HOUR_MS } from '@workmosaic/shared';
import { compareTimelines } from '../player/compareTimelines.ts';
import type { PlayedProcess } from '../player/playedProcess.ts';
import { timeOfDay } from '../player/timeOfDay.ts';
import type { Gap } from '../player/torturedDay.ts';
import { judge, UNNAMED_SEC } from './judge.ts';
import { ACCOUNTS, type Plan, planDay } from './plan.ts';
import { type Outcome, playRandomDay } from './randomDay.ts';
import { withoutRenames } from './renames.ts';
import { isExcluded, isHere, type Move, placeOf, type Script, type Stretch, scriptOf } from './script.ts';
import { smallestFailing } from './smallest.ts';

/** What may be lost or named otherwise around the time in which the program was off. */
const AROUND_RESTART_MS = 45_000;
const LONGEST_SEARCH = 60;
const UNDISTURBED = 'without restarts, ';
const COMPARED = 'restarts change the timeline: ';

export interface TortureRun {
  problems: string[];
  /** What was done to the program, and for a random day how to have it again. */
  history: string[];
  kills: number;
  switches: number;
}

/** `name` tells which day it is: "random:SEED", or "random:SEED:1.5.8" for one on which only these deeds happen. */
export function randomDayOf(name: string): Plan | null {
  const [, seed, kept] = /^random:(\d+)(?::([\d.]+))?$/.exec(name) ?? [];
  if (seed === undefined) return null;
  const plan = planDay(Number(seed));
  return kept === undefined ? plan : withDeeds(plan, kept.split('.').map(Number));
}

const withDeeds = (plan: Plan, ids: readonly number[]): Plan => ({
  ...plan,
  deeds: plan.deeds.filter(({ id }) => ids.includes(id)),
});

/** Plays a random day, with its restarts and without. One that goes wrong is made as small as it can be. */
export async function tortureRandomly(program: PlayedProcess, plan: Plan): Promise<TortureRun> {
  const problems = await problemsOf(program, plan);
  let smallest = plan;
  if (problems.length > 0) {
    const kind = kindOf(problems[0]);
    const ids = plan.deeds.map(({ id }) => id);
    const fails = async (kept: readonly number[]) =>
      (await problemsOf(program, withDeeds(plan, kept), kind)).some((problem) => kindOf(problem) === kind);
    smallest = withDeeds(plan, await smallestFailing(ids, fails, LONGEST_SEARCH));
    const kept = smallest.deeds.map(({ id }) => id).join('.');
    problems.push(
      `The whole day again: npm run torture -- random:${plan.seed}`,
      `The least of it that goes wrong in the same way: npm run torture -- random:${plan.seed}:${kept}`,
    );
  }
  const { moves } = scriptOf(plan);
  return {
    problems,
    history: scriptOf(smallest).moves.map(describe),
    kills: moves.filter((move) => 'ends' in move && move.ends === 'killed').length,
    switches: moves.filter((move) => 'signsIn' in move).length,
  };
}

/** All of them, or only as far as it takes to find one of a kind. */
async function problemsOf(program: PlayedProcess, plan: Plan, kind = ''): Promise<string[]> {
  const script = scriptOf(plan);
  const { moves, stretches } = script;
  const found: string[] = [];
  let restarted: Outcome | null = null;
  if (!kind.startsWith(UNDISTURBED)) {
    restarted = await playRandomDay({ program, plan, moves });
    found.push(...judge(plan, script, restarted));
    if (kind !== '' && kind !== COMPARED) return found;
  }
  if (!stretches.some(({ ended }) => ended)) return found;
  const undisturbed = { moves, stretches: stretches.map((stretch) => ({ ...stretch, ended: null })) };
  const calm = await playRandomDay({ program, plan, moves, staysOn: true });
  found.push(...judge(plan, undisturbed, calm).map((problem) => UNDISTURBED + problem));
  if (restarted)
    found.push(...differences(plan, script, calm, restarted).map((problem) => COMPARED + problem));
  return found;
}

function differences(plan: Plan, { stretches }: Script, calm: Outcome, restarted: Outcome): string[] {
  const gaps = stretches.flatMap(({ ended, fromMs, toMs }) =>
    ended
      ? {
          fromMs: notedUntil(stretches, fromMs) - AROUND_RESTART_MS,
          toMs: callEndsAt(stretches, toMs) + AROUND_RESTART_MS,
        }
      : [],
  );
  // A row may reach over time that isn't recorded, if the same work goes on after it.
  const isUnrecorded = (stretch: Stretch) => !isHere(stretch) || stretch.isPaused || stretch.account === null;
  gaps.push(...stretches.filter(isUnrecorded), ...afterPrompts(plan, stretches));
  gaps.push(...atExcludedPlaces(stretches));
  // Several mails are one visit, which a restart cuts in two.
  gaps.push(...stretches.filter(({ front }) => placeOf(front)?.isOffice));
  gaps.push({ fromMs: plan.endMs, toMs: Number.POSITIVE_INFINITY });
  // Scraps are named after all that comes together in them, until the program ends, or not at all.
  for (const { title, start, end, active_seconds } of [...calm.timeline, ...restarted.timeline]) {
    if (/^(Mixed$|Mostly )/.test(title) || active_seconds < UNNAMED_SEC)
      gaps.push({ fromMs: Date.parse(start), toMs: Date.parse(end) });
  }
  return ACCOUNTS.flatMap((account) => {
    const [expected, actual] = [calm, restarted].map(({ timeline }) =>
      withoutRenames(timeline).filter((row) => row.account === account),
    );
    return compareTimelines(expected, actual, gaps);
  });
}

/**
 * A program that ends while nobody touches anything never learns whether they only read, and forgets the call in which
 * a page was open.
 */
function notedUntil(stretches: readonly Stretch[], instantMs: number): number {
  const before = stretches.filter(({ toMs }) => toMs <= instantMs);
  const isInDoubt = (stretch: Stretch) => !isHere(stretch) || stretch.isCalling;
  return before.slice(before.findLastIndex((each) => !isInDoubt(each)) + 1)[0]?.fromMs ?? instantMs;
}

/** For a program that starts during a call, the call begins then, and with it what belongs to the call. */
function callEndsAt(stretches: readonly Stretch[], instantMs: number): number {
  const after = stretches.filter(({ toMs }) => toMs > instantMs);
  return after.find(({ isCalling }) => !isCalling)?.fromMs ?? Number.POSITIVE_INFINITY;
}

/** What was done at a place before it was excluded is named with the backend's help, or without it if that was late. */
function atExcludedPlaces(stretches: readonly Stretch[]): Gap[] {
  return stretches.filter(({ front }) => {
    const place = placeOf(front);
    return place && stretches.some((each) => isExcluded(place, each));
  });
}

/** A prompt names what follows in a terminal. A program that started afterwards doesn't know that it goes on. */
function afterPrompts({ deeds }: Plan, stretches: readonly Stretch[]): Gap[] {
  const promptedMs = deeds.flatMap(({ kind, atMs }) => (kind === 'prompt' ? atMs : []));
  return stretches.filter(
    ({ front, fromMs, toMs }) =>
      placeOf(front)?.hasAgent && promptedMs.some((ms) => ms < toMs && ms + ONE_HOUR_MS > fromMs),
  );
}

/** Two problems are of one kind when they begin alike: what follows are times and names. */
function kindOf(problem: string): string {
  if (problem.startsWith(COMPARED)) return COMPARED;
  const prefix = problem.startsWith(UNDISTURBED) ? UNDISTURBED : '';
  return prefix + problem.slice(prefix.length).split(':', 1)[0];
}

function describe({ atMs, ...move }: Move): string {
  return `${timeOfDay(atMs)} ${JSON.stringify('does' in move ? move.does : move)}`;
}

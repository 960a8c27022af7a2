import { sumOf } from '@workmosaic/shared';
import type { Place } from './places.ts';
import { isHere, isTracked, placeOf, type Script, type Stretch } from './script.ts';

/**
 * How much of a while the person was at work for an account, in seconds. What a program can't know, such as whether
 * somebody who touches nothing reads on, lies between the two.
 */
export interface Attended {
  account: string;
  task: string;
  fromMs: number;
  toMs: number;
  least: number;
  most: number;
}

/** Shorter visits of a window or page may be left out, unless more than so much time goes to them. */
const TOO_SHORT_SEC = { window: 11, page: 6 };
const MOST_PASSED_SEC = 65;
/** Who touches nothing for less than this may be reading. */
const READING_MS = 305_000;
/** For so many seconds after the last touch, the person counts as reading in any case. */
const READS_ON_SEC = 65;
/** What a killed program may not have written yet. */
const UNWRITTEN_SEC = 35;
/** The microphone has to be free for so long before a call is over. */
const CALL_ENDS_MS = 70_000;
/** How often the program looks whether the person is there, and what is in front. */
const LOOKS_EVERY_SEC = 5;
/** A window counts until the program sees that a page is in front, which counts from the moment at which it was opened. */
const NOTICED_LATE_SEC = 0.6;

export function attendedTime({ stretches }: Script): Attended[] {
  const tracked = stretches.flatMap((stretch, index) => {
    const place = placeOf(stretch.front);
    const { account } = stretch;
    if (!place || account === null || !isTracked(stretch)) return [];
    const [least, most] = secondsIn(stretch, stretches, index);
    return [{ account, task: place.task, fromMs: stretch.fromMs, toMs: stretch.toMs, least, most, place }];
  });
  // Neighbouring parts at one place are one visit, which is too short or not as a whole.
  const visits: Visit[] = [];
  for (const part of tracked) {
    const last = visits.at(-1)?.at(-1);
    const goesOn = last?.toMs === part.fromMs && last.account === part.account && last.place === part.place;
    if (goesOn) visits.at(-1)!.push(part);
    else visits.push([part]);
  }
  return inPieces(visits).flatMap((pieces) => {
    const isWork = sumOf(pieces.flat(), ({ least }) => least) > MOST_PASSED_SEC;
    return pieces.flatMap((visit) =>
      visit.map(({ place: _, ...part }) => (isWork || !isShort(visit) ? part : { ...part, least: 0 })),
    );
  });
}

type Visit = (Attended & { place: Place })[];

function isShort(visit: Visit): boolean {
  const seconds = sumOf(visit, ({ least }) => least);
  return seconds < TOO_SHORT_SEC[visit[0].place.url ? 'page' : 'window'];
}

/** Short visits that follow each other directly belong together. */
function inPieces(visits: readonly Visit[]): Visit[][] {
  const groups: Visit[][] = [];
  for (const visit of visits) {
    const last = groups.at(-1)?.at(-1);
    const goesOn = last && isShort(last) && isShort(visit) && last.at(-1)!.toMs === visit[0].fromMs;
    if (goesOn) groups.at(-1)!.push(visit);
    else groups.push([visit]);
  }
  return groups;
}

/** The seconds that the program must and may count for a stretch. */
function secondsIn(stretch: Stretch, stretches: readonly Stretch[], index: number): [number, number] {
  const { fromMs, toMs, audible, front } = stretch;
  const place = placeOf(front)!;
  const seconds = (toMs - fromMs) / 1000;
  if (stretch.isLocked || stretch.isAsleep) return [0, 0];
  if (place.url) {
    if (!isHere(stretch) && !place.plays) return [0, 0];
    return [seconds, seconds];
  }
  if (isHere(stretch)) {
    const mostSec = seconds + (hasJustBegun(stretches, index) ? LOOKS_EVERY_SEC : NOTICED_LATE_SEC);
    return [Math.max(0, seconds - lostAtEnd(stretches, index)), mostSec];
  }
  const [leftMs, backMs] = absenceAround(stretches, index);
  if (audible === place.app) {
    // The program listens for a film only once nobody has touched anything for that long.
    const isCutShort = stretches.some(
      ({ fromMs, isLocked, isAsleep, ended }) =>
        (isLocked || isAsleep || ended) && fromMs >= leftMs && fromMs < Math.min(backMs, leftMs + READING_MS),
    );
    return [place.plays && !isCutShort ? Math.max(0, seconds - 15) : 0, seconds];
  }
  if (backMs - leftMs < READING_MS) return [0, seconds];
  const readsOnSec = Math.max(0, READS_ON_SEC - (fromMs - leftMs) / 1000);
  return [0, Math.min(seconds, readsOnSec + (toMs === backMs ? LOOKS_EVERY_SEC : 0))];
}

/** The program's first look after a start, a sign-in or a return counts for all the time since it last could look. */
function hasJustBegun(stretches: readonly Stretch[], index: number): boolean {
  const { fromMs, account } = stretches[index];
  const before = stretches.slice(0, index).filter(({ toMs }) => toMs > fromMs - 2 * LOOKS_EVERY_SEC * 1000);
  return (
    before.length === index ||
    before.some((each) => each.account !== account || each.isPaused || each.ended || !isHere(each))
  );
}

/**
 * The seconds that may be lost of what the person did in a window just before the program was killed, or before they
 * signed out. Where a call is found to have begun or ended, what is in front counts anew, and a part too short to be
 * kept may be left over.
 */
function lostAtEnd(stretches: readonly Stretch[], index: number): number {
  const { fromMs, toMs } = stretches[index];
  const isNearCall = stretches.some(
    (each) => each.isCalling && each.fromMs < toMs && each.toMs > fromMs - CALL_ENDS_MS,
  );
  const after = stretches.slice(index + 1);
  const killed = after.find(({ ended }) => ended === 'killed')?.fromMs ?? Number.POSITIVE_INFINITY;
  const isNobodyThereNext = after[0]?.account === null || after[0]?.ended;
  // That a window shows something else is noticed only after a while.
  const app = (stretch?: Stretch) => placeOf(stretch?.front ?? null)?.app;
  const isSameAppAround = [stretches[index - 1], after[0]].some(
    (each) => app(each) === app(stretches[index]) && placeOf(each.front) !== placeOf(stretches[index].front),
  );
  return (
    Math.max(UNWRITTEN_SEC - (killed - toMs) / 1000, isNobodyThereNext ? LOOKS_EVERY_SEC : 0) +
    (isNearCall || isSameAppAround ? TOO_SHORT_SEC.window : 0)
  );
}

/** From when to when nobody touched anything. */
function absenceAround(stretches: readonly Stretch[], index: number): [number, number] {
  let first = index;
  while (stretches[first - 1]?.isAway) first--;
  let last = index;
  while (stretches[last + 1]?.isAway) last++;
  return [stretches[first].fromMs, stretches[last].toMs];
}

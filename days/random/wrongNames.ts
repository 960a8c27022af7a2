import { sumOf } from '@workmosaic/shared';
import type { TimelineEntry } from '../player/timeline.ts';
import { timeOfDay } from '../player/timeOfDay.ts';
import { PLACES, type Place } from './places.ts';
import { isExcluded, isHere, isTracked, placeOf, type Script, type Stretch } from './script.ts';

/** Glances count to the work around them, and a window that shows something else is noticed only after a while. */
const LONGEST_GLANCE_MS = 130_000;

/** The hours that stand under the name of other work than what was in front. */
export function wrongNames({ stretches }: Script, timeline: readonly TimelineEntry[]): string[] {
  return stretches.flatMap((stretch) => {
    const place = placeOf(stretch.front);
    if (!place || !isNamedByItself(place, stretch, stretches)) return [];
    const { account, fromMs, toMs } = stretch;
    const sharedMs = ({ start, end }: TimelineEntry) =>
      Math.max(0, Math.min(toMs, Date.parse(end)) - Math.max(fromMs, Date.parse(start)));
    const wrong = timeline.filter(
      (row) => row.account === account && sharedMs(row) > 0 && isNamedAfterOther(row.title, place),
    );
    const wrongMs = sumOf(wrong, sharedMs);
    if (wrongMs < LONGEST_GLANCE_MS) return [];
    const names = [...new Set(wrong.map(({ title }) => title))].join(', ');
    const when = `${timeOfDay(fromMs)} to ${timeOfDay(toMs)}`;
    return `wrong name: ${Math.round(wrongMs / 1000)} s of ${place.task}, ${when}, are ${names}`;
  });
}

/**
 * A call takes in what is looked at meanwhile, what was asked of a coding agent names the next terminal too, and an
 * excluded place is named without the backend. Mails that are read one after the other are one visit, which is named
 * after the longest: `officeShares` judges them.
 */
function isNamedByItself(place: Place, stretch: Stretch, stretches: readonly Stretch[]): boolean {
  return (
    isTracked(stretch) &&
    isHere(stretch) &&
    !stretch.isCalling &&
    !place.hasAgent &&
    !place.isOffice &&
    !stretches.some((each) => isExcluded(place, each))
  );
}

const isNamedAfterOther = (title: string, { task }: Place): boolean =>
  PLACES.some((other) => other.task !== task && title === other.task);

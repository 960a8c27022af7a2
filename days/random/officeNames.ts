import { sumOf } from '@workmosaic/shared';
import { PLACES, type Place } from './places.ts';
import type { Outcome } from './randomDay.ts';
import { isHere, placeOf, type Script } from './script.ts';

/** What part of the time stands under the name of what was in front, from 0 to 1. */
export interface OfficeShares {
  /** In the rows, of the time in mails, chats and folders. */
  looks: number;
  /** In the calendar's blocks, of all time. */
  calendar: number;
}

const LEAST: OfficeShares = { looks: 0.8, calendar: 0.7 };

interface Named {
  account: string;
  title: string;
  startMs: number;
  endMs: number;
}

export function officeShares({ stretches }: Script, { timeline, shown }: Outcome): OfficeShares {
  const seen = stretches.flatMap((stretch) => {
    const place = placeOf(stretch.front);
    return place && isHere(stretch) && !stretch.isCalling ? { ...stretch, place } : [];
  });
  const share = (of: typeof seen, names: readonly Named[]) => {
    const rightMs = sumOf(of, ({ account, place, fromMs, toMs }) =>
      sumOf(
        names.filter((named) => named.account === account && isNameOf(place, named.title)),
        ({ startMs, endMs }) => Math.max(0, Math.min(toMs, endMs) - Math.max(fromMs, startMs)),
      ),
    );
    return of.length > 0 ? rightMs / sumOf(of, ({ fromMs, toMs }) => toMs - fromMs) : 1;
  };
  return {
    looks: share(
      seen.filter(({ place }) => place.isOffice),
      timeline.map(({ start, end, ...row }) => ({
        ...row,
        startMs: Date.parse(start),
        endMs: Date.parse(end),
      })),
    ),
    calendar: share(
      seen,
      Object.entries(shown).flatMap(([account, blocks]) => blocks.map((block) => ({ account, ...block }))),
    ),
  };
}

/** A block that is called after two tasks tells of neither. */
const isNameOf = ({ task }: Place, title: string) =>
  title.includes(task) && !PLACES.some((other) => other.task !== task && title.includes(other.task));

/** Office days are calm enough for most of their time to stand under its own name. */
export function wrongOfficeNames(script: Script, outcome: Outcome): string[] {
  const { looks, calendar } = officeShares(script, outcome);
  const told = (share: number, what: string) =>
    `other names: only ${Math.round(share * 100)} % of the time in ${what} stands under its own`;
  return [
    ...(looks < LEAST.looks ? [told(looks, 'mails, chats and folders')] : []),
    ...(calendar < LEAST.calendar ? [told(calendar, "the calendar's blocks")] : []),
  ];
}

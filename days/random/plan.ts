import { Chance } from './chance.ts';
import { officeStays, type Stay } from './officeDay.ts';
import { PLACES } from './places.ts';

export const ACCOUNTS = ['ada@example.com', 'alan@example.com'] as const;

/** How long each pause of tracking lasts that the program offers. */
export const PAUSES = { '15m': 900, '1h': 3600, '2h': 7200 } as const;

interface Deeds {
  /** Comes to the front, until something else does. */
  place: { place: number };
  /** In the conversation or on the page in front. */
  line: { isOwn: boolean };
  prompt: object;
  /** The document's title or the page's address changes. */
  view: { view: number };
  /** The person gives the task that was done at a place another name. */
  rename: { place: number };
  /** These last for so many seconds. */
  away: Lasting;
  lock: Lasting;
  sleep: Lasting;
  call: Lasting;
  outage: Lasting;
  pause: Lasting & { preset: keyof typeof PAUSES };
  /** Of the place's site or application; of a page also the whole browser. */
  exclusion: Lasting & { place: number; isBrowser: boolean };
  signedOut: Lasting & { next: string };
  /** The computer is in another time zone. */
  journey: Lasting & { zone: string };
  /** The computer's clock is wrong, until it is set right. */
  wrongClock: Lasting & { byMs: number };
  off: Lasting & { isKilled: boolean };
}

interface Lasting {
  seconds: number;
}

export type Kind = keyof Deeds;
/** Something that happens on a random day. Any of them can be left out, and the day still makes sense. */
export type Deed = { [Each in Kind]: { kind: Each; id: number; atMs: number } & Deeds[Each] }[Kind];

export interface Plan {
  seed: number;
  /** An ordinary day at an office, on which nothing is switched off and nothing fails. */
  isOffice: boolean;
  platform: 'darwin' | 'win32';
  timezone: string;
  startMs: number;
  endMs: number;
  /** In the order of the day. */
  deeds: Deed[];
}

const STARTS = [
  { timezone: 'Europe/Berlin', start: '2026-03-10T07:40:00+01:00' },
  { timezone: 'Europe/Berlin', start: '2026-10-24T21:10:00+02:00' },
  { timezone: 'America/New_York', start: '2026-03-07T20:20:00-05:00' },
  { timezone: 'Asia/Kolkata', start: '2026-06-02T08:55:00+05:30' },
] as const;
const HOUR_SEC = 3600;

/** How often each happens in an hour, and how long it takes at least and at most. */
const HOURLY: { [Each in Kind]?: { times: number; from: number; to: number } } = {
  away: { times: 0.8, from: 20, to: 5000 },
  lock: { times: 0.4, from: 3, to: 4000 },
  sleep: { times: 0.15, from: 30, to: 7000 },
  call: { times: 0.25, from: 60, to: 4000 },
  outage: { times: 0.3, from: 10, to: 5000 },
  pause: { times: 0.3, from: 5, to: 8000 },
  exclusion: { times: 0.4, from: 30, to: 12_000 },
  signedOut: { times: 0.2, from: 1, to: 3000 },
  off: { times: 0.5, from: 0.5, to: 4000 },
  journey: { times: 0.1, from: 300, to: 20_000 },
  wrongClock: { times: 0.3, from: 600, to: 12_000 },
};

const ZONES = ['Pacific/Auckland', 'Asia/Tokyo', 'Europe/London', 'America/Los_Angeles', 'Pacific/Honolulu'];

const OFFICE_KINDS: readonly Kind[] = ['away', 'lock', 'call'];
const WRONG_CLOCK_KINDS: readonly Kind[] = ['away', 'lock', 'wrongClock'];

/** Back and forth between a few places, with seconds at each. */
function inPieces(chance: Chance): Stay[] {
  const places = Array.from({ length: 2 + chance.upTo(3) }, () => chance.upTo(PLACES.length));
  return Array.from({ length: chance.spread(5, 150) }, () => ({
    place: chance.oneOf(places),
    staysSec: chance.spread(1.5, 24),
  }));
}

function* anyStays(chance: Chance): Iterable<Stay> {
  while (true) {
    if (chance.is(0.15)) yield* inPieces(chance);
    yield { place: chance.upTo(PLACES.length), staysSec: chance.spread(3, 2500) };
  }
}

/** The same seed always gives the same day. */
export function planDay(seed: number): Plan {
  const chance = new Chance(seed);
  const { timezone, start } = chance.oneOf(STARTS);
  const startMs = Date.parse(start) + chance.upTo(HOUR_SEC * 1000);
  const lengthSec = chance.between(3 * HOUR_SEC, 9 * HOUR_SEC);
  const platform = chance.oneOf(['darwin', 'win32'] as const);
  const isOffice = chance.is(0.3);
  // Then little else happens: nobody could tell when it did.
  const isClockWrong = !isOffice && chance.is(0.15);
  const deeds: Omit<Deed, 'id'>[] = [];
  const add = (deed: { kind: Kind; atSec: number } & Record<string, unknown>) => {
    const { atSec, ...rest } = deed;
    deeds.push({ ...rest, atMs: startMs + Math.round(atSec * 1000) } as Omit<Deed, 'id'>);
  };

  let atSec = 1;
  for (const { place, staysSec } of isOffice ? officeStays(chance) : anyStays(chance)) {
    if (atSec >= lengthSec) break;
    add({ kind: 'place', atSec, place });
    const { hasAgent, views = [] } = PLACES[place];
    const viewSec = () => (views.length > 0 ? chance.spread(2, 900) : staysSec);
    for (let afterSec = viewSec(); afterSec < staysSec; afterSec += viewSec())
      add({ kind: 'view', atSec: atSec + afterSec, view: chance.upTo(views.length) });
    if (hasAgent && chance.is(0.7)) add({ kind: 'prompt', atSec: atSec + chance.spread(1, staysSec) });
    if (!hasAgent && chance.is(0.4))
      add({ kind: 'line', atSec: atSec + chance.spread(1, staysSec), isOwn: chance.is(0.6) });
    atSec += staysSec;
  }
  for (const [kind, { times, from, to }] of Object.entries(HOURLY) as [
    Kind,
    (typeof HOURLY)['away'] & object,
  ][]) {
    if (isOffice && !OFFICE_KINDS.includes(kind)) continue;
    if (isClockWrong ? !WRONG_CLOCK_KINDS.includes(kind) : kind === 'wrongClock') continue;
    /** What a person excludes is often what they have before them. */
    const placeAt = (atSec: number) => {
      const last = deeds.findLast(({ kind, atMs }) => kind === 'place' && atMs <= startMs + atSec * 1000);
      return last && chance.is(0.5) ? (last as Deed & { kind: 'place' }).place : chance.upTo(PLACES.length);
    };
    const about = {
      pause: () => ({ preset: chance.oneOf(Object.keys(PAUSES)) }),
      exclusion: (atSec: number) => ({ place: placeAt(atSec), isBrowser: chance.is(0.2) }),
      signedOut: () => ({ next: chance.oneOf(ACCOUNTS) }),
      off: () => ({ isKilled: chance.is(0.6) }),
      journey: () => ({ zone: chance.oneOf(ZONES) }),
      // Often by less than somebody stays on one page.
      wrongClock: () => ({ byMs: Math.round(chance.between(-1, 1) ** 3 * 12 * HOUR_SEC * 1000) }),
    }[kind as string];
    for (let atSec = 0; ; ) {
      atSec += chance.spread(0.05, 4) * (HOUR_SEC / times);
      if (atSec > lengthSec) break;
      add({ kind, atSec, seconds: chance.spread(from, to), ...about?.(atSec) });
    }
  }
  for (let atSec = 0; !isOffice && !isClockWrong; ) {
    atSec += chance.spread(300, 3 * HOUR_SEC);
    if (atSec > lengthSec) break;
    const been = deeds.filter(({ kind, atMs }) => kind === 'place' && atMs < startMs + atSec * 1000);
    if (been.length > 0)
      add({ kind: 'rename', atSec, place: (chance.oneOf(been) as Deed & { kind: 'place' }).place });
  }
  return {
    seed,
    isOffice,
    platform,
    timezone,
    startMs,
    endMs: startMs + Math.round(lengthSec * 1000),
    deeds: deeds.sort((a, b) => a.atMs - b.atMs).map((deed, id) => ({ ...deed, id }) as Deed),
  };
}

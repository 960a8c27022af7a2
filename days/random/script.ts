import type { Happening } from '../player/recordedDay.ts';
import { PLACES, type Place } from './places.ts';
import { ACCOUNTS, type Deed, PAUSES, type Plan } from './plan.ts';

/** How things stand for a while. */
export interface Situation {
  /** The deed that brought to the front what is there; null before the first one. */
  front: Deed | null;
  isAway: boolean;
  isLocked: boolean;
  isAsleep: boolean;
  /** The application that is heard. */
  audible: string | null;
  isCalling: boolean;
  /** Null while nobody is signed in. */
  account: string | null;
  isPaused: boolean;
  /** Sites and applications. */
  excluded: readonly string[];
  /** How the program ended; null while it runs. */
  ended: 'killed' | 'quit' | null;
  isOnline: boolean;
}

export interface Stretch extends Situation {
  fromMs: number;
  toMs: number;
}

/** One thing for the player to do. */
export type Move = { atMs: number } & (
  | { does: Happening }
  | { signsIn: string }
  | { ends: 'killed' | 'quit' }
  | { starts: string }
  | { renames: string; to: string }
);

export interface Script {
  moves: Move[];
  stretches: Stretch[];
}

export const CALL: Place = { app: 'zoom.us', topic: 'Zoom Meeting', task: 'Zoom call' };
/** A page is left when something else comes to the front. */
const OPEN_END_SEC = 1e7;

export function placeOf(deed: Deed | null): Place | null {
  if (deed?.kind === 'call') return CALL;
  return deed?.kind === 'place' ? PLACES[deed.place] : null;
}

export const siteOf = ({ url }: Place) => url && new URL(url).hostname;
const exclusionOf = ({ place, isBrowser }: Deed & { kind: 'exclusion' }) =>
  (!isBrowser && siteOf(PLACES[place])) || PLACES[place].app;
export const isExcluded = (place: Place, { excluded }: Pick<Situation, 'excluded'>) =>
  excluded.includes(place.app) || excluded.includes(siteOf(place) ?? '');

/** Each deed has a word of its own, by which all that it leaves is known. */
export const wordOf = ({ id }: Deed): string => `zq${id}qz`;

/**
 * Whether what is in front is recorded while the person is there. Pages are recorded also while the program is off:
 * the browser's extension reports them later.
 */
export function isTracked(situation: Situation): boolean {
  const place = placeOf(situation.front);
  return (
    place !== null &&
    situation.account !== null &&
    !situation.isPaused &&
    !isExcluded(place, situation) &&
    (place.url !== undefined || situation.ended === null)
  );
}

export const isHere = ({ isAway, isLocked, isAsleep }: Situation) => !isAway && !isLocked && !isAsleep;

const FIRST_LOOK_MS = 10_000;

/**
 * Plays the plan in the mind: what can't be done at its moment is left out, and what can't end yet ends later. Answers
 * what the player has to do, and how things stood from instant to instant.
 */
export function scriptOf(plan: Plan): Script {
  const moves: Move[] = [];
  const stretches: Stretch[] = [];
  let now: Situation = {
    front: null,
    isAway: false,
    isLocked: false,
    isAsleep: false,
    audible: null,
    isCalling: false,
    account: ACCOUNTS[0],
    isPaused: false,
    excluded: [],
    ended: null,
    isOnline: true,
  };
  let atMs = plan.startMs;
  let sinceMs = atMs;
  let pauseEndsMs = Number.POSITIVE_INFINITY;
  const ongoing = new Map<Deed['kind'], Deed & { seconds: number }>();
  /** Deeds whose time is over but can't end yet, such as a pause while nobody is there to end it. */
  const overdue = new Set<Deed & { seconds: number }>();

  const change = (to: Partial<Situation>) => {
    if (atMs > sinceMs) stretches.push({ ...now, fromMs: sinceMs, toMs: atMs });
    sinceMs = atMs;
    now = { ...now, ...to };
  };
  const does = (happening: Happening) => moves.push({ atMs, does: happening });
  const canUseProgram = () => isHere(now) && now.ended === null;

  let isPageOpen = false;
  let view = '';
  /** The page that the person looks at again, or for the first time. */
  const openPage = () => {
    const place = placeOf(now.front);
    if (!place?.url || !isHere(now) || isPageOpen) return;
    const { app: browser, plays: playing } = place;
    const url = place.url + view;
    const title = titleOf(now.front!);
    const extract = `${place.task} ${wordOf(now.front!)}`;
    does({ visit: { browser, tab: 1, url, title, extract, playing, seconds: OPEN_END_SEC } });
    isPageOpen = true;
  };
  /** Its visit ends with the open screen. */
  const leavePage = (): Happening => {
    const place = placeOf(now.front);
    isPageOpen = false;
    return place?.url ? { focus: { app: place.app, title: titleOf(now.front!) } } : {};
  };
  const titleOf = (deed: Deed) => {
    const { topic, url } = placeOf(deed)!;
    const marked = `${topic}${TITLE_MARK}${deed.id}${TITLE_MARK}`;
    if (url) return marked;
    return view.includes('…') ? view.replace('…', marked) : marked + view;
  };
  /** What is in front shows itself in another way, and stays the same work. */
  const showView = (to: string) => {
    view = to;
    isPageOpen = false;
    const { app, url } = placeOf(now.front)!;
    if (url) openPage();
    else does({ focus: { app, title: titleOf(now.front!) } });
  };
  const exclude = (excluded: readonly string[]) => {
    change({ excluded });
    const isSite = (name: string) => PLACES.some((place) => siteOf(place) === name);
    const tracking_excluded_sites = excluded.filter(isSite);
    const tracking_excluded_apps = excluded.filter((name) => !isSite(name));
    does({ request: ['settings:update', { tracking_excluded_sites, tracking_excluded_apps }] });
  };

  /** False when it can't be done now. */
  function begin(deed: Deed): boolean {
    if (ongoing.has(deed.kind)) return false;
    const front = placeOf(now.front);
    switch (deed.kind) {
      case 'place': {
        if (!isHere(now)) return false;
        const place = PLACES[deed.place];
        const audible = place.plays && !place.url ? place.app : null;
        const isHeard = !now.isCalling && now.audible !== audible;
        change({ front: deed, ...(isHeard && { audible }) });
        isPageOpen = false;
        view = place.views?.[0] ?? '';
        if (isHeard) does({ playing: audible ?? false });
        if (place.url) openPage();
        else if (place.isChat) {
          const lines = [`Mara: About ${place.task} ${wordOf(deed)}`];
          does({ conversation: { app: place.app, name: place.topic, lines } });
        } else does({ focus: { app: place.app, title: titleOf(deed) } });
        return true;
      }
      case 'line':
        if (!isHere(now) || !(front?.isChat || front?.url)) return false;
        // Of a line that stands there at the program's first look, it can't tell whether it was just typed.
        if (atMs - now.front!.atMs < FIRST_LOOK_MS) return false;
        does(
          deed.isOwn
            ? { write: `Done with it ${wordOf(deed)}` }
            : { receive: `Mara: Thanks ${wordOf(deed)}` },
        );
        return true;
      case 'prompt':
        if (!isHere(now) || !front?.hasAgent) return false;
        does({
          prompt: {
            agent: 'claude-code',
            conversation: front.topic,
            project: front.topic,
            // A task's name may leave, so it must come of the topic and not of this text.
            text: `Add the missing tests for ${front.topic} ${wordOf(deed)}`,
          },
        });
        return true;
      case 'view':
        if (!isHere(now) || !front?.views) return false;
        showView(front.views[deed.view % front.views.length]);
        return true;
      case 'rename': {
        if (!canUseProgram() || now.account === null) return false;
        const { task } = PLACES[deed.place];
        moves.push({ atMs, renames: task, to: `${task} ${wordOf(deed)}` });
        return true;
      }
      case 'away':
        if (!isHere(now)) return false;
        // A film plays on, and may be watched.
        does({ input: false, ...(!front?.plays && leavePage()) });
        change({ isAway: true });
        return true;
      case 'lock':
        if (now.isAsleep) return false;
        does({ lock: true, ...leavePage() });
        change({ isLocked: true });
        return true;
      case 'sleep':
        does({ sleep: true, ...leavePage() });
        change({ isAsleep: true });
        return true;
      case 'call':
        if (!isHere(now)) return false;
        change({ front: deed, isCalling: true, audible: CALL.app });
        isPageOpen = false;
        does({ call: CALL.app, focus: { app: CALL.app, title: CALL.topic } });
        return true;
      case 'outage':
        change({ isOnline: false });
        does({ backend: false });
        return true;
      case 'pause':
        if (!canUseProgram() || now.account === null || now.isPaused) return false;
        change({ isPaused: true });
        pauseEndsMs = atMs + PAUSES[deed.preset] * 1000;
        does({ request: ['tracking:pause', deed.preset] });
        return true;
      case 'exclusion': {
        const place = PLACES[deed.place];
        if (!canUseProgram() || now.account === null || isExcluded(place, now)) return false;
        exclude([...now.excluded, exclusionOf(deed)]);
        return true;
      }
      case 'signedOut':
        if (!canUseProgram() || now.account === null) return false;
        change({ account: null });
        does({ request: ['auth:signOut'] });
        return true;
      case 'journey':
        does({ zone: deed.zone });
        return true;
      case 'wrongClock':
        does({ clock: deed.byMs });
        return true;
      case 'off':
        if (now.account === null || now.isAsleep) return false;
        change({ ended: deed.isKilled ? 'killed' : 'quit' });
        moves.push({ atMs, ends: now.ended! });
        return true;
    }
  }

  /** Only the person themselves wakes the computer and unlocks its screen. */
  const isStillAway = () => now.isAway && !overdue.has(ongoing.get('away')!);

  /** False when it can't end yet. */
  function end(deed: Deed): boolean {
    switch (deed.kind) {
      case 'away':
        // Whoever touches a locked computer is seen to be back.
        if (now.isLocked || now.isAsleep) return false;
        change({ isAway: false });
        does({ input: true });
        openPage();
        return true;
      case 'lock':
        if (now.isAsleep || isStillAway()) return false;
        change({ isLocked: false });
        does({ lock: false });
        openPage();
        return true;
      case 'sleep':
        if (isStillAway()) return false;
        change({ isAsleep: false });
        does({ sleep: false });
        openPage();
        return true;
      case 'call':
        if (now.isAsleep) return false;
        change({ isCalling: false, audible: null });
        does({ call: false });
        return true;
      case 'outage':
        change({ isOnline: true });
        does({ backend: true });
        return true;
      case 'pause':
        if (!now.isPaused) return true;
        if (!canUseProgram()) return false;
        pauseEndsMs = Number.POSITIVE_INFINITY;
        change({ isPaused: false });
        does({ request: ['tracking:resume'] });
        return true;
      case 'exclusion': {
        if (!canUseProgram()) return false;
        exclude(now.excluded.filter((name) => name !== exclusionOf(deed)));
        return true;
      }
      case 'signedOut':
        if (!canUseProgram() || !now.isOnline) return false;
        change({ account: deed.next });
        moves.push({ atMs, signsIn: deed.next });
        return true;
      case 'journey':
        does({ zone: plan.timezone });
        return true;
      case 'wrongClock':
        does({ clock: -deed.byMs });
        return true;
      case 'off':
        if (!isHere(now)) return false;
        change({ ended: null });
        moves.push({ atMs, starts: now.account! });
        return true;
      default:
        return true;
    }
  }

  /** Tries again after each success, because one deed may have to end before another can. */
  function endOverdue(): void {
    const ended = [...overdue].find(end);
    if (!ended) return;
    overdue.delete(ended);
    ongoing.delete(ended.kind);
    endOverdue();
  }

  const instants = plan.deeds.map((deed) => ({ atMs: deed.atMs, deed, isEnd: false }));
  moves.push({ atMs, starts: ACCOUNTS[0] });
  does({ input: true });
  while (instants.length > 0 || pauseEndsMs < plan.endMs) {
    const next = instants[0];
    if (pauseEndsMs <= Math.min(next?.atMs ?? plan.endMs, plan.endMs)) {
      atMs = pauseEndsMs;
      pauseEndsMs = Number.POSITIVE_INFINITY;
      change({ isPaused: false });
      continue;
    }
    instants.shift();
    if (next.atMs >= plan.endMs) continue;
    atMs = next.atMs;
    if (next.isEnd) overdue.add(next.deed as Deed & { seconds: number });
    else if (begin(next.deed) && 'seconds' in next.deed) {
      const { deed } = next;
      ongoing.set(deed.kind, deed);
      const endsMs = atMs + Math.round(deed.seconds * 1000);
      const place = instants.findIndex((other) => other.atMs > endsMs);
      instants.splice(place < 0 ? instants.length : place, 0, { atMs: endsMs, deed, isEnd: true });
    }
    endOverdue();
  }

  // In the evening all is well, so that what waited can be named and written.
  atMs = plan.endMs;
  for (const deed of ongoing.values()) overdue.add(deed);
  endOverdue();
  change({});
  return { moves: withTitles(moves, stretches), stretches };
}

const TITLE_MARK = '\u0000';

/** Titles that were only ever shown in private bear their deed's word; all others are the same each time. */
function withTitles(moves: Move[], stretches: readonly Stretch[]): Move[] {
  const shown = new Set(stretches.filter(isTracked).map(({ front }) => front!.id));
  const fill = (text: string) =>
    text.replace(new RegExp(`${TITLE_MARK}(\\d+)${TITLE_MARK}`), (_, id) =>
      shown.has(Number(id)) ? '' : ` zq${id}qz`,
    );
  return moves.map((move) => {
    if (!('does' in move)) return move;
    const { focus, visit } = move.does;
    return {
      ...move,
      does: {
        ...move.does,
        ...(focus && { focus: { ...focus, title: fill(focus.title ?? '') } }),
        ...(visit && { visit: { ...visit, title: fill(visit.title) } }),
      },
    };
  });
}

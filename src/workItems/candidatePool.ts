import { createHash } from 'node:crypto';
import { byText } from '../utils/byText.ts';
import type { Ticket } from './ticket.ts';
import type { Snapshot } from './workItemStore.ts';

/** An item without a body needs a title of this many words, or it says too little to recognise its work by. */
export const POPULATED_TITLE_WORDS = 5;
/** The most items in one link request. */
export const LINK_ITEMS_CAP = 30;

/** The open items that a person's sessions are compared with. */
export interface CandidatePool {
  readonly user_id: string | null;
  /** The newest open items, as many as go into one link request. */
  readonly items: readonly Ticket[];
  /**
   * Stands for the set of all open items, and not only of `items`: that selection shifts with every update, which is no
   * reason to judge sessions again.
   */
  readonly hash: string;
  readonly byRef: ReadonlyMap<string, Ticket>;
}

export const EMPTY_POOL: CandidatePool = Object.freeze({
  user_id: null,
  items: [],
  hash: '',
  byRef: new Map(),
});

type Snapshots = readonly (Pick<Snapshot, 'source' | 'items'> | null)[];
/** By source, the words that a title needs, where they aren't `POPULATED_TITLE_WORDS`. */
export type TitleWordFloors = Readonly<Record<string, number | undefined>>;

export function isPopulated({ digest, title }: Ticket, titleWords = POPULATED_TITLE_WORDS): boolean {
  if (typeof digest === 'string' && digest !== '') return true;
  return typeof title === 'string' && (title.match(/\S+/g)?.length ?? 0) >= titleWords;
}

/** The open items, newest first. The sources take turns up to the cap, so that a busy one crowds out no other. */
export function buildPool(
  snapshots: Snapshots,
  cap = LINK_ITEMS_CAP,
  floors: TitleWordFloors = {},
): Ticket[] {
  const bySource = snapshots.map((snapshot) =>
    snapshot ? candidatesOf(snapshot.items, floors[snapshot.source]) : [],
  );
  const turns = Math.max(0, ...bySource.map(({ length }) => length));
  const drawn: Ticket[] = [];
  for (let turn = 0; turn < turns && drawn.length < cap; turn++) {
    for (const candidates of bySource) {
      if (turn < candidates.length && drawn.length < cap) drawn.push(candidates[turn]);
    }
  }
  return drawn.sort(newestFirst);
}

/** Changes only when an item enters or leaves the set. */
export function poolHash(items: readonly Ticket[]): string {
  if (items.length === 0) return '';
  const refs = items.map(({ ref }) => ref).sort();
  return createHash('sha256').update(refs.join('\n')).digest('hex').slice(0, 16);
}

export function poolOf(userId: string, snapshots: Snapshots, floors: TitleWordFloors): CandidatePool {
  const open = buildPool(snapshots, Number.POSITIVE_INFINITY, floors);
  return {
    user_id: userId,
    items: buildPool(snapshots, LINK_ITEMS_CAP, floors),
    hash: poolHash(open),
    byRef: new Map(open.map((item) => [item.ref, item])),
  };
}

function candidatesOf(items: readonly Ticket[], titleWords?: number): Ticket[] {
  return items
    .filter(
      (item) => typeof item.ref === 'string' && item.status_cat !== 'done' && isPopulated(item, titleWords),
    )
    .sort(newestFirst);
}

function newestFirst(a: Ticket, b: Ticket): number {
  return (b.updated_at ?? 0) - (a.updated_at ?? 0) || byText(a.ref, b.ref);
}

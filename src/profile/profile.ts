/** The learned profile as it is stored, and the changes that can be made to its entries. */
import type { ProfileQuestion } from '../bridge/channels/finishedDays.ts';
import type { ProfileEntry, UserContextStore, WorkProfile } from '../stats/index.ts';
import { cleaned, normalizeName } from './profileText.ts';

/** A change to the entries. The backend proposes it, and the person's Yes applies it. */
export interface Operation {
  op: string;
  /** The kind of the entry to add. */
  kind?: string | null;
  /** The entries to change. In a merge the first one stays. */
  ids: string[];
  name?: string | null;
  text?: string;
  question?: string;
  lastSeen?: string | null;
}

export interface Suggestion extends ProfileQuestion {
  ids: string[];
  name: string | null;
  text: string;
  /** The present texts of the entries to change. */
  current: string[];
}

export interface Profile extends WorkProfile {
  pending: Suggestion[];
  /** The suggestion that was accepted last, and the entries before it was applied. */
  undo?: { entries: ProfileEntry[]; suggestion: Suggestion } | null;
}

export type ProfileStore = Pick<UserContextStore, 'get' | 'getProfile' | 'updateProfile'>;

export const readProfile = (store: ProfileStore, userId: string) => store.getProfile(userId) as Profile;

export const liveEntries = (entries: readonly ProfileEntry[]) => entries.filter(({ retired }) => !retired);

export function entriesByIds(entries: readonly ProfileEntry[], ids: readonly string[]): ProfileEntry[] {
  return ids.flatMap((id) => entries.find((entry) => entry.id === id) ?? []);
}

/** Null if there is no day. */
export function latestDay(days: Iterable<string | null | undefined>): string | null {
  return [...days].filter(Boolean).sort().at(-1) ?? null;
}

/** Marks an entry in `dismissed`, so that it is never suggested again. */
export function fingerprint(kind: unknown, name: unknown): string {
  return `${kind}:${normalizeName(name)}`;
}

/** Marks an edit or a merge in `dismissed`, so that it is never suggested again. */
export function changeFingerprint({ op, ids, text }: Operation): string {
  return `${op}:${ids.join('+')}:${normalizeName(text)}`;
}

/** The entries after an operation, which must have passed `checkFit`. */
export function applyOp(
  entries: readonly ProfileEntry[],
  operation: Operation,
  { today }: { today: string },
): ProfileEntry[] {
  const { op, ids, lastSeen = null } = operation;
  const [name, text] = [cleaned(operation.name), cleaned(operation.text)];
  if (op === 'add') {
    const kind = operation.kind as ProfileEntry['kind'];
    return [...entries, { id: nextId(entries), kind, name, text, added: today, lastSeen, retired: null }];
  }
  return entries.map((entry) => {
    if (!ids.includes(entry.id)) return entry;
    if (op === 'edit') return { ...entry, text };
    if (op === 'retire') return { ...entry, retired: today };
    if (entry.id !== ids[0]) return { ...entry, retired: today, mergedInto: ids[0] };
    const seen = entriesByIds(entries, ids).map((merged) => merged.lastSeen);
    return { ...entry, name: name || entry.name, text, lastSeen: latestDay(seen) };
  });
}

function nextId(entries: readonly ProfileEntry[]): string {
  return `e${Math.max(0, ...entries.map(({ id }) => Number(id.slice(1)) || 0)) + 1}`;
}

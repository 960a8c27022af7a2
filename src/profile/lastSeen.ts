/** Keeps the day on which an entry last appeared in the person's work. These days alone decide about retiring it. */
import { daysBetweenKeys, isRecord } from '@workmosaic/shared';
import type { ProfileEntry } from '../stats/index.ts';
import { type Digest, textOfThread } from './digest.ts';
import { latestDay, liveEntries } from './profile.ts';
import { mentions } from './profileText.ts';

const STALE_DAYS: Record<ProfileEntry['kind'], number> = { workstream: 30, person: 60, term: 60 };

/** A workstream is seen in the threads that the backend assigns to it, a person or a term in threads that name it. */
export function noteSeen(
  entries: readonly ProfileEntry[],
  assignments: readonly unknown[],
  threads: Digest['threads'],
): ProfileEntry[] {
  const workstreams = liveEntries(entries).filter(({ kind }) => kind === 'workstream');
  const workstreamOf = new Map<unknown, unknown>();
  for (const { thread, entry } of assignments.filter(isRecord)) {
    if (!workstreamOf.has(thread) && workstreams.some(({ id }) => id === entry))
      workstreamOf.set(thread, entry);
  }
  return entries.map((entry) => {
    if (entry.retired) return entry;
    const seenIn = [...threads].filter(([id, thread]) =>
      entry.kind === 'workstream'
        ? workstreamOf.get(id) === entry.id
        : mentions(textOfThread(thread), entry.name),
    );
    return seenOn(entry, latestDay(seenIn.flatMap(([, { days }]) => [...days.keys()])));
  });
}

/** The entry after it was seen on a day. An earlier day than the stored one changes nothing. */
export function seenOn(entry: ProfileEntry, day: string | null | undefined): ProfileEntry {
  return { ...entry, lastSeen: latestDay([entry.lastSeen, day]) };
}

/** The entries that were neither seen nor kept for so long that the person is asked "Still working on …?" */
export function staleEntries(entries: readonly ProfileEntry[], today: string): ProfileEntry[] {
  return liveEntries(entries).filter(({ kind, lastSeen, keptAt }) => {
    const last = latestDay([lastSeen, keptAt]);
    return last !== null && daysBetweenKeys(last, today) > STALE_DAYS[kind];
  });
}

export const KINDS = ['workstream', 'person', 'term'] as const;

/** A fact about the person's work, learned from the timeline and confirmed by them. */
export interface ProfileEntry {
  id: string;
  kind: (typeof KINDS)[number];
  name: string;
  /** The line that the labeling call carries. */
  text: string;
  /** Local days, as `lastSeen`, `retired` and `keptAt`. */
  added: string;
  lastSeen: string | null;
  /** Null while the entry holds. Entries are never deleted, so that no id comes twice. */
  retired: string | null;
  mergedInto?: string;
  keptAt?: string;
}

/** A new name that the person gave to their work. */
export interface Correction {
  from: string;
  to: string;
  /** The place where the work happened, if it is known. */
  where: string | null;
  /** Local day of the work. */
  date: string | null;
  /** Epoch milliseconds of the renaming. */
  at: number;
}

const HEADERS: Record<ProfileEntry['kind'], string> = {
  workstream: 'Workstreams:',
  person: 'People and clients:',
  term: 'Terms:',
};

/** The labeling call's text about the person: their own words, then the learned entries by kind. */
export function render(entries: readonly ProfileEntry[], ownText: string | null | undefined): string {
  const live = entries.filter((entry) => !entry.retired);
  const learned = KINDS.flatMap((kind) => {
    const lines = live.filter((entry) => entry.kind === kind).map(({ text }) => `- ${text}`);
    return lines.length > 0 ? [HEADERS[kind], ...lines] : [];
  });
  const own = (ownText ?? '').trim();
  return [...(own ? [own] : []), ...learned].join('\n');
}

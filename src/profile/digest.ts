/** Sums up two weeks of the timeline for the backend. */
import { buildThreads, type Correction, KINDS, type ProfileEntry, type ThreadRow } from '../stats/index.ts';
import { liveEntries } from './profile.ts';
import { tellsOf } from './profileText.ts';

const THREAD_MIN_SEC = 1200;
const THREAD_CAP = 50;
const LABELS_PER_THREAD = 2;
const LABEL_CHARS = 60;

export interface DigestThread {
  /** The document, chat or page in which the work happened. */
  key: string;
  sec: number;
  /** Seconds by local day. */
  days: ReadonlyMap<string, number>;
  labels: string[];
  desc: string | null;
}

/** The evidence that a proposed operation may cite: threads by the ids t1, t2 … and corrections by r1, r2 … */
export interface Digest {
  threads: ReadonlyMap<string, DigestThread>;
  corrections: ReadonlyMap<string, Correction>;
}

/** The items by ids that are made of the letter and a number, such as "t1". */
export function withIds<Item>(letter: string, items: readonly Item[]): Map<string, Item> {
  return new Map(items.map((item, index) => [`${letter}${index + 1}`, item]));
}

export function buildDigest(rows: readonly ThreadRow[], { minSec = THREAD_MIN_SEC, cap = THREAD_CAP } = {}) {
  const { threads } = buildThreads(rows, { list: ({ sec }) => sec >= minSec, cap });
  const digested = threads.map(({ key, sec, days, labels, rep }): DigestThread => {
    const longest = [...labels].sort(([, a], [, b]) => b - a).slice(0, LABELS_PER_THREAD);
    return {
      key,
      sec,
      days,
      labels: longest.map(([label]) => [...label].slice(0, LABEL_CHARS).join('')),
      desc: rep,
    };
  });
  return withIds('t', digested);
}

/** The text that is searched for names. Not the description, which lists even pages that were open for a moment. */
export const textOfThread = ({ key, labels }: DigestThread): string => [key, ...labels].join(' ');

export const hoursOf = (seconds: number): number => Math.round(seconds / 360) / 10;

/**
 * The body of `suggest-profile`. Of what the person declined or removed, it names only what it holds anyway, and what would
 * otherwise be proposed again.
 */
export function toRequest({
  ownText,
  entries,
  threads,
  corrections,
  dismissed,
}: Digest & { ownText: string; entries: readonly ProfileEntry[]; dismissed: readonly string[] }) {
  const texts = [
    ...[...threads.values()].map((thread) => `${textOfThread(thread)} ${thread.desc}`),
    ...[...corrections.values()].map(({ from, to, where }) => `${from} ${to} ${where}`),
  ];
  const declined = dismissed.filter((print) =>
    KINDS.some(
      (kind) =>
        print.startsWith(`${kind}:`) && texts.some((text) => tellsOf(text, print.slice(kind.length + 1))),
    ),
  );
  return {
    own: ownText,
    declined: declined.map((print) => print.replace(':', ': ')),
    entries: liveEntries(entries).map(({ id, kind, text }) => ({ id, kind, text })),
    threads: [...threads].map(([id, { key, sec, days, labels, desc }]) => {
      return { id, where: key, hours: hoursOf(sec), days: days.size, labels, desc };
    }),
    corrections: [...corrections].map(([id, { from, to, where }]) => ({ id, from, to, where })),
  };
}

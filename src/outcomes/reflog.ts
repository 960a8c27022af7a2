export const ZERO_SHA = '0'.repeat(40);

/** Anchored at both ends: the name may hold blanks, the message tabs. The bounds refuse a damaged line cheaply. */
const LINE_RE = /^([0-9a-f]{40}) ([0-9a-f]{40}) (.{0,999}?) <([^>]{0,999})> (\d{1,11}) [+-]\d{4}\t(.*)$/s;

/** By the operation and not by the verb: `pull` with rebase replays the person's own commits under "pull". */
const MINTING_OP_RE = /\((?:pick|squash|fixup|reword|amend|merge|cherry-pick|revert|continue|edit)\)\s*:/;
const MINTING_VERB_RE = /^(?:commit|cherry-pick|revert|am)\b[^:]*:/;
/** The other end of a merge, a fast-forward, only moves onto somebody else's commit. */
const REAL_MERGE_RE = /^(?:[^:]|:\S)*:\s.*Merge made by/s;

export interface ReflogEntry {
  old: string;
  next: string;
  actor: string;
  email: string;
  /** Epoch ms. */
  ts: number;
  msg: string;
}

export type PushEvent = Pick<ReflogEntry, 'old' | 'next' | 'ts' | 'email'>;

export function parseReflogLine(line: string): ReflogEntry | null {
  const match = LINE_RE.exec(line);
  if (!match) return null;
  const [, old, next, actor, email, seconds, msg] = match;
  return { old, next, actor, email, ts: Number(seconds) * 1000, msg };
}

export function parseReflog(text: string): ReflogEntry[] {
  return text.split('\n').flatMap((line) => parseReflogLine(line) ?? []);
}

export function isPushEntry(message: string): boolean {
  return message.includes('update by push');
}

/** Rewrites count too: the id that a rebase or an amend makes is the one that gets pushed. */
export function createsCommit(message: string): boolean {
  return MINTING_OP_RE.test(message) || MINTING_VERB_RE.test(message) || REAL_MERGE_RE.test(message);
}

export function collectLocalShas(text: string, shas = new Set<string>()): Set<string> {
  for (const { msg, next } of parseReflog(text)) if (createsCommit(msg)) shas.add(next);
  return shas;
}

/** In the order in which they happened, which is the file's: the stamps are only what the clock said. */
export function pushEvents(text: string): PushEvent[] {
  return parseReflog(text)
    .filter(({ msg }) => isPushEntry(msg))
    .map(({ old, next, ts, email }) => ({ old, next, ts, email }));
}

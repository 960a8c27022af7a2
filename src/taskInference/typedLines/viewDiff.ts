/** What is new in a view since it was last read. Texts are compared raw, oldest line first. */

/** How many lines at the end of the previous read may have changed without losing the anchor. */
const ANCHOR_DEPTH = 3;
/** The opening that two renderings of a message still being written must share. */
const OPENING_CHARS = 40;

/** The last read of a view. */
export interface Baseline {
  texts: readonly string[];
  /** Present when every line carried its message's number. */
  numbered: {
    seqs: readonly number[];
    /** The newest message that the conversation has shown, and its latest rendering. */
    high: number;
    highText: string;
  } | null;
}

/** The new lines are the last of the read. Null stands for a view that fits no earlier read. */
export interface Delta {
  lines: readonly string[];
  /** Earlier renderings of lines that changed in place. */
  replaced: readonly string[];
}

export interface ViewRead {
  texts: readonly string[];
  seqs: readonly number[] | null;
  /** Untitled conversations share one identity, so their message numbers would mix. */
  isTitled: boolean;
}

/** Places a read against its conversation's last one, else its application's, and gives the next baseline. */
export function diffView(
  read: ViewRead,
  conversation: Baseline | undefined,
  application: Baseline | undefined,
): { delta: Delta | null; baseline: Baseline } {
  const { texts, seqs } = read;
  const known = conversation?.numbered;
  const baseline = baselineOf(read);
  const byNumber = seqs && known && read.isTitled ? diffSeq(conversation, texts, seqs) : null;
  if (!byNumber || !seqs || !known) {
    return { delta: diffTail(conversation?.texts, texts) ?? diffTail(application?.texts, texts), baseline };
  }
  const isRenumbered =
    byNumber.lines.length === 0 && !seqs.some((seq) => seq === known.high || known.seqs.includes(seq));
  const byText = isRenumbered ? diffTail(conversation.texts, texts) : null;
  if (byText?.lines.length) return { delta: byText, baseline };
  // Scrolling back must not make the newest message new again.
  const isScrolledBack = known.high > seqs[seqs.length - 1];
  return { delta: byNumber, baseline: isScrolledBack ? { texts, numbered: { ...known, seqs } } : baseline };
}

function baselineOf({ texts, seqs }: ViewRead): Baseline {
  if (!seqs) return { texts, numbered: null };
  const high = seqs.reduce((largest, seq) => Math.max(largest, seq));
  return { texts, numbered: { seqs, high, highText: texts[seqs.indexOf(high)] } };
}

/** The lines after the place where the previous read ended. */
export function diffTail(prev: readonly string[] | undefined, next: readonly string[]): Delta | null {
  if (!prev?.length) return null;
  const findWithPredecessor = (j: number) =>
    next.findLastIndex((text, i) => text === prev[j] && i > 0 && next[i - 1] === prev[j - 1]);
  const last = prev.length - 1;
  // The line before it tells the copies of a repeated "ok" apart.
  const paired = last > 0 ? findWithPredecessor(last) : -1;
  const anchor = paired >= 0 ? paired : next.lastIndexOf(prev[last]);
  if (anchor >= 0) return { lines: next.slice(anchor + 1), replaced: [] };
  // A reply that is still growing changes the last lines in place.
  for (let j = last - 1; j >= Math.max(1, last - ANCHOR_DEPTH); j--) {
    const fallback = findWithPredecessor(j);
    if (fallback >= 0) return { lines: next.slice(fallback + 1), replaced: prev.slice(j + 1) };
  }
  return null;
}

/** For an application that keeps only its newest messages in the window: one long reply can push every anchor out. */
export function diffSeq(prev: Baseline, texts: readonly string[], seqs: readonly number[]): Delta | null {
  if (!prev.numbered || seqs.some((seq, i) => i > 0 && seq <= seqs[i - 1])) return null;
  const { high, highText } = prev.numbered;
  const known = new Map(prev.numbered.seqs.map((seq, i) => [seq, prev.texts[i]])).set(high, highText);
  const isAnotherMessage = (seq: number, i: number) => {
    const before = known.get(seq);
    return before !== undefined && !isSameMessage(before, texts[i], seq === high);
  };
  if (seqs.some(isAnotherMessage)) return null;
  const first = seqs.findIndex((seq, i) => seq > high || (seq === high && !highText.startsWith(texts[i])));
  if (first < 0) return { lines: [], replaced: [] };
  return { lines: texts.slice(first), replaced: seqs[first] === high ? [highText] : [] };
}

function isSameMessage(before: string, now: string, isNewest: boolean): boolean {
  if (now.startsWith(before) || before.startsWith(now)) return true;
  return isNewest && before.length >= OPENING_CHARS && now.startsWith(before.slice(0, OPENING_CHARS));
}

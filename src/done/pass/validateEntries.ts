import { listOf, oneLine, recordOf, textOf, trimmedTextOf } from '@workmosaic/shared';

const ID_RANGE = /^([A-Z])(\d+)\s*[-–]\s*\1?(\d+)$/;
const LONGEST_RANGE = 500;

export interface CheckedEntry {
  kind: string;
  title: string;
  /** Ids of the evidence that was sent, in the order in which the entry first cites them. */
  evidence: string[];
}

/**
 * Keeps the entries that have a kind and a title and cite at least one piece of the evidence that was sent, each once
 * however often the answer repeats it.
 */
export function validateEntries(
  entries: readonly unknown[],
  sentEvidence: { has(id: string): boolean },
): { kept: CheckedEntry[]; dropped: unknown[] } {
  const kept: CheckedEntry[] = [];
  const dropped: unknown[] = [];
  const seen = new Set<string>();
  for (const entry of entries) {
    const { kind, title, evidence } = recordOf(entry);
    const cited = new Set(listOf(evidence).flatMap(expandRange));
    const ids = [...cited].filter((id) => sentEvidence.has(id));
    const checked = { kind: trimmedTextOf(kind).toLowerCase(), title: oneLine(textOf(title)), evidence: ids };
    const key = JSON.stringify({ ...checked, evidence: ids.toSorted() });
    if (checked.kind && checked.title && ids.length > 0 && !seen.has(key)) kept.push(checked);
    else dropped.push(entry);
    seen.add(key);
  }
  return { kept, dropped };
}

/** "L1-L3" stands for L1, L2 and L3. */
function expandRange(cited: unknown): string[] {
  if (typeof cited !== 'string') return [];
  const [, letter, first, last] = ID_RANGE.exec(cited.trim()) ?? [];
  const further = Number(last) - Number(first);
  if (!(further >= 0 && further <= LONGEST_RANGE)) return [cited.trim()];
  return Array.from({ length: further + 1 }, (_, step) => `${letter}${Number(first) + step}`);
}

import { isRecord, oneLine } from '@workmosaic/shared';

const ID_RANGE = /^([A-Z])(\d+)\s*[-–]\s*\1?(\d+)$/;
const LONGEST_RANGE = 500;

export interface CheckedEntry {
  kind: string;
  title: string;
  /** Ids of the input, in the order in which they were first cited. */
  evidence: string[];
}

/** An answer is a proposal: an entry stays only when it is whole and rests on something that the input carried. */
export function validateEntries(
  entries: readonly unknown[],
  carried: { has(id: string): boolean },
): { kept: CheckedEntry[]; dropped: unknown[] } {
  const kept: CheckedEntry[] = [];
  const dropped: unknown[] = [];
  for (const entry of entries) {
    const { kind, title, evidence } = isRecord(entry) ? entry : ({} as Record<string, unknown>);
    const cited = new Set(Array.isArray(evidence) ? evidence.flatMap(expandRange) : []);
    const ids = [...cited].filter((id) => carried.has(id));
    if (isFilled(kind) && isFilled(title) && ids.length > 0)
      kept.push({ kind, title: oneLine(title), evidence: ids });
    else dropped.push(entry);
  }
  return { kept, dropped };
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

/** "L1-L3" stands for L1, L2 and L3. */
function expandRange(cited: unknown): string[] {
  if (typeof cited !== 'string') return [];
  const [, letter, first, last] = ID_RANGE.exec(cited.trim()) ?? [];
  const further = Number(last) - Number(first);
  if (!(further >= 0 && further <= LONGEST_RANGE)) return [cited.trim()];
  return Array.from({ length: further + 1 }, (_, step) => `${letter}${Number(first) + step}`);
}

import type { Settings } from '@workmosaic/shared';
import { isAccountList } from './accountKeys.ts';
import { editBetween, type ListEdit } from './listEdits.ts';
import { indexIgnoringCase } from './routedLists.ts';

type ListKey = keyof Settings;

interface Dated {
  readonly key: ListKey;
  readonly edit: ListEdit;
  readonly atMs: number;
}

interface Written extends Dated {
  /** What the row held then. */
  readonly list: readonly string[];
}

/** How soon after an edit was written the row is read again, and how soon after that once more. */
export const LOOK_AGAIN_MS = 2000;
/** So long, an edit that is missing from the row was overwritten. Later, somebody may have meant it. */
const OWN_MS = 7000;
/** Longer than that, so that no computer takes what was meant for overwritten. */
const FROM_ELSEWHERE_MS = 10_000;

const entriesOf = ({ added, removed }: ListEdit) => [...added, ...removed];

/**
 * What happened to the account's lists in the last seconds. The row takes a list only whole, so of two computers that
 * write in the same moment the second replaces what the first has added, and only the first can notice: by a later look
 * at the row. For that look to tell an accident from a wish, a computer waits before it takes back what has just come
 * from another one.
 */
export class RecentListEdits {
  private readonly now: () => number;
  private own: Written[] = [];
  private fromElsewhere: Dated[] = [];

  constructor(now: () => number) {
    this.now = now;
  }

  /** Takes the lists that the row holds since. */
  noteWritten(key: string, edit: ListEdit, lists: Partial<Settings>): void {
    const listKey = key as ListKey;
    this.own.push({ key: listKey, edit, list: listIn(lists, listKey), atMs: this.now() });
  }

  /** Call it with the lists that were shown and those that take their place. */
  noteFromElsewhere(before: Partial<Settings>, after: Partial<Settings>): void {
    for (const key of Object.keys(after).filter(isAccountList) as ListKey[]) {
      const edit = editBetween(listIn(before, key), listIn(after, key));
      if (edit) this.fromElsewhere.push({ key, edit, atMs: this.now() });
    }
  }

  hasWritten(): boolean {
    this.own = this.own.filter(this.isYoungerThan(OWN_MS));
    return this.own.length > 0;
  }

  /**
   * The edits that another computer's write may have undone by accident, the oldest first. Such a write has also brought
   * a change of its own: where nothing but the edit is undone, somebody meant it.
   */
  overwrittenIn(row: Partial<Settings>): readonly Dated[] {
    if (!this.hasWritten()) return [];
    return this.own.filter(({ key, list }) => {
      const since = editBetween(list, listIn(row, key));
      const ownEntries = this.own.flatMap((each) => (each.key === key ? entriesOf(each.edit) : []));
      return since && entriesOf(since).some((entry) => indexIgnoringCase(ownEntries, entry) < 0);
    });
  }

  /** How long an edit has to wait because it takes back what has just come from another computer. */
  waitFor(key: ListKey, edit: ListEdit): number {
    this.fromElsewhere = this.fromElsewhere.filter(this.isYoungerThan(FROM_ELSEWHERE_MS));
    const entries = entriesOf(edit);
    const touched = this.fromElsewhere.findLast(
      (each) =>
        each.key === key && entriesOf(each.edit).some((entry) => indexIgnoringCase(entries, entry) >= 0),
    );
    return touched ? touched.atMs + FROM_ELSEWHERE_MS - this.now() : 0;
  }

  forget(): void {
    this.own = [];
    this.fromElsewhere = [];
  }

  /** A clock that was set back makes nothing young. */
  private isYoungerThan(limitMs: number) {
    const nowMs = this.now();
    return ({ atMs }: Dated) => nowMs >= atMs && nowMs < atMs + limitMs;
  }
}

export function listIn(settings: Partial<Settings>, key: ListKey): string[] {
  const list: unknown = settings[key];
  return Array.isArray(list) ? list : [];
}

import { indexIgnoringCase } from './routedLists.ts';

/**
 * What a person did to a list. It is put onto the list that the account has by then, so that what was added or removed
 * on another computer stays as it is.
 */
export interface ListEdit {
  readonly added: readonly string[];
  readonly removed: readonly string[];
}

const has = (list: readonly string[], item: string) => indexIgnoringCase(list, item) >= 0;
const without = (list: readonly string[], items: readonly string[]) =>
  list.filter((item) => !has(items, item));

/** Null when the lists hold the same. */
export function editBetween(before: readonly string[], after: readonly string[]): ListEdit | null {
  // By their exact spelling, so that a corrected letter case counts too.
  const edit = {
    added: after.filter((item) => !before.includes(item)),
    removed: before.filter((item) => !after.includes(item)),
  };
  return edit.added.length + edit.removed.length > 0 ? edit : null;
}

export function withEdit(list: readonly string[], { added, removed }: ListEdit): string[] {
  const kept = without(list, removed);
  return [...kept, ...without(added, kept)];
}

/** Both as one: the later decides. */
export function joinEdits(earlier: ListEdit, later: ListEdit): ListEdit {
  return {
    added: withEdit(earlier.added, later),
    removed: [...without(earlier.removed, later.added), ...without(later.removed, earlier.removed)],
  };
}

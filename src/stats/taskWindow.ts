import type { TaskEventRow } from '../bridge/storeRows.ts';
import { byText } from '../utils/byText.ts';

/** Sorts in place. */
export function newestFirst<Row extends { occurred_at: string }>(rows: Row[]): Row[] {
  return rows.sort((a, b) => byText(b.occurred_at, a.occurred_at));
}

/**
 * The timeline's rows, newest first. The tail, which every few seconds brings anew, is kept apart from the final
 * rows, so that replacing it costs nothing of the months behind it.
 */
export class TaskWindow {
  #final: TaskEventRow[] = [];
  #finalIds = new Set<string>();
  /** A row that is added in front need not be the newest. */
  #isFinalInOrder = true;
  #tail: TaskEventRow[] = [];
  #rows: TaskEventRow[] | null = [];

  /** Stays the same list until the window changes. */
  get rows(): TaskEventRow[] {
    this.#rows ??= this.#join();
    return this.#rows;
  }

  get length(): number {
    return this.#tail.length + this.#final.length;
  }

  reset(rows: readonly TaskEventRow[]): void {
    this.#tail = rows.filter(({ settled }) => settled === 0);
    this.#final = rows.filter(({ settled }) => settled !== 0);
    this.#finalIds = new Set(this.#final.map(({ id }) => id));
    this.#isFinalInOrder = true;
    this.#rows = null;
  }

  /** Shows a row anew in its place, or adds it in front. Answers whether it was added. */
  put(row: TaskEventRow): boolean {
    const isFinal = this.#finalIds.has(row.id);
    const list = isFinal ? this.#final : this.#tail;
    const index = indexOfId(list, row.id);
    this.#rows = null;
    if (index >= 0 && (isFinal || row.settled === 0)) {
      list[index] = row;
      return false;
    }
    // A row of the tail became final.
    if (index >= 0) this.#tail.splice(index, 1);
    if (row.settled === 0) {
      this.#tail.unshift(row);
    } else {
      if (row.occurred_at < this.#final[0]?.occurred_at) this.#isFinalInOrder = false;
      this.#final.unshift(row);
      this.#finalIds.add(row.id);
    }
    return index < 0;
  }

  remove(id: string): void {
    const list = this.#finalIds.delete(id) ? this.#final : this.#tail;
    const index = indexOfId(list, id);
    if (index >= 0) list.splice(index, 1);
    this.#rows = null;
  }

  /**
   * Replaces all rows of the tail. New ones whose id a final row has already are left out. Afterwards all rows are in
   * order.
   */
  replaceTail(rows: readonly TaskEventRow[]): void {
    this.#tail = newestFirst(rows.filter(({ id }) => !this.#finalIds.has(id)));
    if (!this.#isFinalInOrder) newestFirst(this.#final);
    this.#isFinalInOrder = true;
    this.#rows = null;
  }

  /** Drops what lies furthest back, and tells the last row that is left. */
  cutTo(length: number): TaskEventRow | undefined {
    const surplus = this.length - length;
    if (surplus > 0) {
      for (const { id } of this.#final.splice(-surplus)) this.#finalIds.delete(id);
      this.#tail.length = Math.min(this.#tail.length, length);
      this.#rows = null;
    }
    return this.#final.at(-1) ?? this.#tail.at(-1);
  }

  #join(): TaskEventRow[] {
    const rows = [...this.#tail, ...this.#final];
    const [newestFinal] = this.#final;
    const oldestOpen = this.#tail.at(-1);
    const isInOrder = !newestFinal || !oldestOpen || oldestOpen.occurred_at >= newestFinal.occurred_at;
    return isInOrder ? rows : newestFirst(rows);
  }
}

function indexOfId(rows: readonly TaskEventRow[], id: string): number {
  return rows.findIndex((row) => row.id === id);
}

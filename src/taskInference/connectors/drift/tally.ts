import type { Counts, Shape } from './driftResult.ts';

export class Tally {
  readonly #counts = new Map<string, number>();

  add(key: string, count = 1): void {
    this.#counts.set(key, (this.#counts.get(key) ?? 0) + count);
  }

  /** The largest first; of equals, the one seen first. */
  ranked(): [key: string, count: number][] {
    return [...this.#counts].sort(([, a], [, b]) => b - a);
  }

  all(): Counts {
    return Object.fromEntries(this.#counts);
  }

  /** The largest, and the sum of the rest under `other`. */
  histogram(topN: number): Counts {
    const folded = new Tally();
    for (const [rank, [key, count]] of this.ranked().entries())
      folded.add(rank < topN ? key : 'other', count);
    return folded.all();
  }
}

/** Ranks shapes; the same skeleton counts apart for each reason. */
export class ShapeTally {
  readonly #shapes = new Map<string, Shape>();

  add(shape: Shape): void {
    const key = `${shape.reason} ${shape.skel}`;
    this.#shapes.set(key, { ...shape, n: shape.n + (this.#shapes.get(key)?.n ?? 0) });
  }

  top(count: number): Shape[] {
    return [...this.#shapes.values()].sort((a, b) => b.n - a.n).slice(0, count);
  }
}

export function sumOf<Item>(items: Iterable<Item>, amountOf: (item: Item) => number): number {
  let sum = 0;
  for (const item of items) sum += amountOf(item);
  return sum;
}

/** The amounts summed by key, the largest first; equal sums stay in the order in which their keys appeared. */
export function rankedTotals<Item, Key>(
  items: Iterable<Item>,
  keyOf: (item: Item) => Key,
  amountOf: (item: Item) => number,
): [key: Key, total: number][] {
  const totals = new Map<Key, number>();
  for (const item of items) {
    const key = keyOf(item);
    totals.set(key, (totals.get(key) ?? 0) + amountOf(item));
  }
  return [...totals].sort(([, a], [, b]) => b - a);
}

/** The item that scores highest; the first of equals. */
export function highestBy<Item>(items: Iterable<Item>, scoreOf: (item: Item) => number): Item | undefined {
  let best: Item | undefined;
  let bestScore = Number.NEGATIVE_INFINITY;
  for (const item of items) {
    const score = scoreOf(item);
    if (best !== undefined && score <= bestScore) continue;
    best = item;
    bestScore = score;
  }
  return best;
}

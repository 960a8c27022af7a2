interface TaskStart {
  id: string;
  occurred_at: string;
  source?: string;
}

/**
 * The rows with the live one in place of the stored row that it continues. That one can have another id: a stretch of
 * short visits gets a new one with each new title, and only keeps its start.
 */
export function withLiveTask<Row extends TaskStart>(
  rows: readonly Row[],
  live: Row | null | undefined,
): readonly Row[] {
  if (!live) return rows;
  const isContinued = ({ id, occurred_at, source }: Row) =>
    id === live.id || (occurred_at === live.occurred_at && source !== 'user');
  return [...rows.filter((row) => !isContinued(row)), live];
}

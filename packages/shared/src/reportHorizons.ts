import { shiftDateKey } from './time/index.ts';

/**
 * By member, the last day that client reports have covered: the next report begins after it. A member whose very
 * first day was still open has no covered day and gets the day before that first one, or it would never be reported.
 */
export function horizonsAfter(
  members: readonly { user_id: string; covered_through: string | null; pending_from: string | null }[],
): Record<string, string> {
  return Object.fromEntries(
    members.flatMap(({ user_id, covered_through, pending_from }) => {
      const horizon = covered_through ?? (pending_from && shiftDateKey(pending_from, -1));
      return horizon ? [[user_id, horizon]] : [];
    }),
  );
}

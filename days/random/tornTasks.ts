import { isPoolTitle, sumOf } from '@workmosaic/shared';
import { REWORDED } from '../../backend/modelWording.ts';
import type { Outcome } from './randomDay.ts';

/** Shorter visits may get their name only after the row around them is final. */
const MOST_OTHER_SEC = 95;

/**
 * Tasks that are two because of how a model words its answers: a second name, or time in a row that belongs to another
 * session. What got done in that time would stand under no task.
 */
export function tornTasks({ records }: Outcome): string[] {
  const stored = records.map(({ record }) => record);
  const sessions = new Map<unknown, unknown>(
    stored.flatMap(({ span_id, session_id }) => (span_id && session_id ? [[span_id, session_id]] : [])),
  );
  const visits = stored.filter(({ span_id, first_opened_at }) => span_id && first_opened_at);
  return stored.flatMap(({ title, inference_window, user_id, session_id }) => {
    if (!inference_window || !title) return [];
    const [from, until] = `${inference_window}`.slice(1, -1).split(',');
    const others = visits.filter(
      (visit) =>
        visit.user_id === user_id &&
        Number(visit.first_opened_at) >= Date.parse(from) &&
        Number(visit.last_active_at) <= Date.parse(until) &&
        (sessions.get(visit.span_id) ?? session_id) !== session_id,
    );
    const otherSec = isPoolTitle(title) ? 0 : sumOf(others, ({ active_seconds }) => Number(active_seconds));
    const told = `${from} ${title}`;
    return [
      ...(otherSec > MOST_OTHER_SEC ? [`torn task: ${told} holds ${Math.round(otherSec)} s of another`] : []),
      ...(`${title}`.startsWith(REWORDED) ? [`second name: ${told}`] : []),
    ];
  });
}

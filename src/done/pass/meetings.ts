import { groupBy, rankedTotals } from '@workmosaic/shared';
import { meetingSurface } from '../../sensing/index.ts';
import type { DoneSpan, MeetingItem } from './items.ts';

/** The calls whose meeting has a name. Nothing could be said about the others except that they took place. */
export function meetingItems(
  spans: readonly DoneSpan[],
  threadOf: ReadonlyMap<string, string>,
): MeetingItem[] {
  const calls = groupBy(
    spans.filter(({ call_key }) => call_key),
    (span) => span.call_key,
  );
  const roomOf = (span: DoneSpan) => meetingSurface(span.surface_identity, span.surface_title);
  return [...calls.values()].flatMap((call): MeetingItem[] => {
    const span = call.find((each) => roomOf(each)?.title);
    const room = span && roomOf(span);
    const [longest] = rankedTotals(
      call.filter(({ span_id }) => threadOf.has(span_id)),
      ({ span_id }) => threadOf.get(span_id)!,
      (each) => each.active_seconds,
    );
    if (!room || !longest) return [];
    const t = Math.min(...call.map((each) => each.first_opened_at));
    const end = Math.max(...call.map((each) => each.last_active_at));
    return [
      { type: 'meeting', t, end, span, app: room.app, thread: threadOf.get(span.span_id) ?? longest[0] },
    ];
  });
}

import type { Span } from '../../stats/index.ts';
import { at } from '../../stats/testing/aTimeline.ts';
import type { DeltaRow } from '../../taskInference/index.ts';

/** A visit to an application, or to a web page if `place` is an address. */
export function aSpan(id: string, place: string, from: string, to: string, fields: Partial<Span> = {}): Span {
  const isWeb = place.startsWith('https:');
  const day = fields.local_date ?? '2026-03-10';
  return {
    span_id: id,
    user_id: 'ada',
    session_id: null,
    local_date: day,
    surface_type: isWeb ? 'web' : 'app',
    surface_identity: isWeb ? place : `app:${place}`,
    app: isWeb ? 'Chrome' : place,
    tab_id: isWeb ? 1 : null,
    surface_title: null,
    surface_text: null,
    first_opened_at: at(from, day),
    last_active_at: at(to, day),
    active_seconds: (at(to) - at(from)) / 1000,
    promoted: false,
    ...fields,
  };
}

/** A line that the person typed during the visit; `fields` can make it any other row of the ledger. */
export function typed(span: Span, time: string, text: string, fields: Partial<DeltaRow> = {}): DeltaRow {
  const { user_id, surface_type, surface_identity, app } = span;
  const local_date = fields.local_date ?? span.local_date;
  const isWeb = surface_type === 'web';
  const source = { read: isWeb ? ('web' as const) : ('ax' as const), tab_id: isWeb ? 1 : null };
  const place = { user_id, surface_type, surface_identity, app, ...source };
  return { ts: at(time, local_date), local_date, ...place, kind: 'delta', author: 'user', text, ...fields };
}

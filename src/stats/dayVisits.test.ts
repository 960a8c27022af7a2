import { expect, it } from 'vitest';
import { type DayRow, visitsOfDay } from './dayVisits.ts';
import type { Span } from './spanStore.ts';

const at = (time: string) => Date.parse(`2026-03-${time}:00Z`);

function aRow(local_date: string, from: string, to: string): DayRow {
  const [start, end] = [from, to].map((time) => new Date(at(time)).toISOString());
  const active_seconds = (at(to) - at(from)) / 1000;
  const window = `[${start},${end})`;
  return {
    id: from,
    occurred_at: start,
    inference_window: window,
    active_seconds,
    duration_minutes: 0,
    source: 'inferred',
    local_date,
  };
}

const aVisit = (
  span_id: string,
  local_date: string,
  from: string,
  to: string,
  session_id: string | null = 's',
) =>
  ({
    span_id,
    local_date,
    session_id,
    first_opened_at: at(from),
    last_active_at: at(to),
    active_seconds: (at(to) - at(from)) / 1000,
  }) as Span;

it.each([
  {
    what: 'work over midnight on the day on which its row began',
    rows: [aRow('2026-03-10', '10T23:00', '11T01:00'), aRow('2026-03-11', '11T09:00', '11T10:00')],
    visits: [
      aVisit('evening', '2026-03-10', '10T23:00', '11T00:10'),
      aVisit('night', '2026-03-11', '11T00:10', '11T01:00'),
      aVisit('morning', '2026-03-11', '11T09:00', '11T10:00'),
    ],
    days: { '2026-03-10': [7200, 'evening', 'night'], '2026-03-11': [3600, 'morning'] },
  },
  {
    what: 'a journey by the rows’ own days',
    rows: [aRow('2026-03-10', '10T00:00', '10T03:00'), aRow('2026-03-10', '10T17:00', '10T22:00')],
    visits: [
      aVisit('Tokyo', '2026-03-10', '10T00:00', '10T03:00'),
      aVisit('New York', '2026-03-11', '10T17:00', '10T22:00'),
    ],
    days: { '2026-03-09': [0], '2026-03-10': [28_800, 'Tokyo', 'New York'], '2026-03-11': [0] },
  },
  {
    what: 'what waits for its name or its row, and no glance that never gets one',
    rows: [aRow('2026-03-10', '10T09:00', '10T10:00')],
    visits: [
      aVisit('glance', '2026-03-10', '10T08:58', '10T08:59', null),
      aVisit('named', '2026-03-10', '10T09:00', '10T10:00'),
      aVisit('unnamed', '2026-03-10', '10T10:00', '10T10:03', null),
      aVisit('just named', '2026-03-10', '10T10:03', '10T10:10'),
    ],
    days: { '2026-03-10': [4200, 'named', 'unnamed', 'just named'] },
  },
])('counts $what', ({ rows, visits, days }) => {
  for (const [localDate, [seconds, ...counted]] of Object.entries(days)) {
    const day = visitsOfDay({ localDate, rows, visits, watermarkMs: at('10T08:59') });
    expect([day.activeSeconds, ...day.spans.map(({ span_id }) => span_id)]).toEqual([seconds, ...counted]);
  }
});

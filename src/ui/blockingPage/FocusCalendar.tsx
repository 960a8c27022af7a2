import { ChevronLeft, ChevronRight } from 'lucide-react';
import { useMemo, useState } from 'react';
import type { BlockHistory } from '../../bridge/channels/blocking.ts';
import {
  type BlockActions,
  formatWeekdayMonthDay,
  groupByDay,
  MONTH_NAMES,
  monthDayKey,
  monthRangeInZone,
  relativeDayLabel,
  yearMonthKey,
  zonedToday,
} from '../blocking/index.ts';
import { Button, Card, FailedRead, IconButton } from '../kit/index.ts';
import { useAuthState } from '../state/index.ts';
import { readStatsRange } from '../statsRange.ts';
import type { YearMonth } from '../time/index.ts';
import { type Request, useRequest } from '../useRequest.ts';
import { FocusCalendarDays } from './FocusCalendarDays.tsx';
import { type DayFigures, FocusDayDetail } from './FocusDayDetail.tsx';

interface Props {
  history: Request<BlockHistory | undefined>;
  timezone: string;
  nowMs: number;
  /** The account's counters, which also hold what other devices blocked. */
  todayFigures: DayFigures;
  actions: BlockActions;
  onViewAll: (dayKey: string) => void;
}

const readMonth = (month: YearMonth, timezone: string) =>
  readStatsRange({ ...monthRangeInZone(month, timezone), cacheKey: yearMonthKey(month), blocksOnly: true });

export function FocusCalendar({ history, timezone, nowMs, todayFigures, actions, onViewAll }: Props) {
  const today = zonedToday(timezone, nowMs);
  /** Until the person chooses, the view follows today. */
  const [{ year, month, day } = today, choose] = useState<YearMonth & { day: number }>();
  const viewed = { year, month };
  const monthKey = yearMonthKey(viewed);
  const isCurrent = monthKey >= today.monthKey;
  const userId = useAuthState().user?.id;
  const pastMonth = useRequest(isCurrent ? null : `${userId} ${monthKey} ${timezone}`, () =>
    readMonth(viewed, timezone),
  );
  const { answer, loading, failed, refresh } = isCurrent ? history : pastMonth;

  const rows = answer?.blockEvents;
  const rowsByDay = useMemo(
    () => groupByDay(rows ?? [], timezone, (row) => row.occurred_at),
    [rows, timezone],
  );
  const dayKey = monthDayKey(viewed, day);
  const dayRows = rowsByDay.get(dayKey) ?? [];
  const unblocks = answer?.unblockDays.find(({ local_date }) => local_date === dayKey)?.unblocks_used ?? 0;

  const moveBy = (months: number) => {
    const first = new Date(year, month + months, 1);
    const next = { year: first.getFullYear(), month: first.getMonth(), day: 1 };
    choose(yearMonthKey(next) >= today.monthKey ? undefined : next);
  };

  return (
    <Card className="grid gap-4 lg:grid-cols-2">
      <div>
        <div className="mb-2 flex items-center gap-1">
          <IconButton label="Previous month" icon={<ChevronLeft />} onClick={() => moveBy(-1)} />
          <h2 aria-live="polite" className="w-32 text-center font-semibold">
            {MONTH_NAMES[month]} {year}
          </h2>
          <IconButton
            label="Next month"
            icon={<ChevronRight />}
            disabled={isCurrent}
            onClick={() => moveBy(1)}
          />
          <Button look="quiet" size="small" className="ml-auto" onClick={() => onViewAll(dayKey)}>
            View all
          </Button>
        </div>
        <FocusCalendarDays
          viewed={viewed}
          todayKey={today.dayKey}
          selectedDay={day}
          rowsByDay={rowsByDay}
          onSelect={(selected) => choose({ ...viewed, day: selected })}
        />
        <p className="mt-1 h-4 text-12 text-faint">{loading && 'Loading…'}</p>
      </div>
      <div className="relative border-line max-lg:h-80 max-lg:border-t lg:border-l">
        <div className="absolute inset-0 flex flex-col max-lg:top-4 lg:left-4">
          {failed ? (
            <FailedRead onRetry={refresh} />
          ) : (
            <FocusDayDetail
              key={dayKey}
              dateLabel={formatWeekdayMonthDay(viewed, day)}
              relativeLabel={relativeDayLabel(dayKey, today.dayKey)}
              figures={dayKey === today.dayKey ? todayFigures : { blocks: dayRows.length, unblocks }}
              rows={loading ? null : dayRows}
              actions={actions}
            />
          )}
        </div>
      </div>
    </Card>
  );
}

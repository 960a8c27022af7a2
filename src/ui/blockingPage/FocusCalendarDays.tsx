import { WEEK } from '@workmosaic/shared';
import { type KeyboardEvent, useRef } from 'react';
import {
  blockHeatOpacity,
  daysInMonth,
  firstWeekdayOfMonth,
  formatWeekdayMonthDay,
  monthDayKey,
} from '../blocking/index.ts';
import { cx } from '../kit/index.ts';
import { DAYS_BY_ARROW, WEEKDAY_LETTERS, type YearMonth } from '../time/index.ts';

const FOCUS_CALENDAR_CELLS = 42;
const CELL = 'tabular h-11 rounded-control text-12';

interface Props {
  viewed: YearMonth;
  todayKey: string;
  selectedDay: number;
  rowsByDay: ReadonlyMap<string, readonly unknown[]>;
  onSelect: (day: number) => void;
}

export function FocusCalendarDays({ viewed, todayKey, selectedDay, rowsByDay, onSelect }: Props) {
  const { year, month } = viewed;
  const [leading, length] = [firstWeekdayOfMonth(year, month), daysInMonth(year, month)];
  /** Numbered from the month's first day. Numbers outside the month stand for the neighbouring months' days. */
  const days = Array.from({ length: Math.ceil((leading + length) / 7) * 7 }, (_, cell) => cell - leading + 1);

  const grid = useRef<HTMLDivElement>(null);
  const goOn = (event: KeyboardEvent, from: number) => {
    const step = DAYS_BY_ARROW[event.key];
    if (!step) return;
    event.preventDefault();
    grid.current?.querySelectorAll<HTMLElement>('[aria-pressed]')[from + step - 1]?.focus();
  };

  // Room for the longest month, so that the card keeps its height.
  return (
    <div
      ref={grid}
      className="grid grid-cols-7 gap-1"
      style={{ gridTemplateRows: `auto repeat(${FOCUS_CALENDAR_CELLS / 7}, 44px)` }}
    >
      {WEEK.map((weekday) => (
        <span key={weekday} aria-hidden className="pb-1 text-center font-medium text-11 text-faint">
          {WEEKDAY_LETTERS[weekday]}
        </span>
      ))}
      {days.map((day) => {
        if (day < 1 || day > length) {
          return (
            <button
              key={day}
              type="button"
              disabled
              aria-hidden
              className={cx(CELL, 'text-faint opacity-50')}
            >
              {new Date(year, month, day).getDate()}
            </button>
          );
        }
        const key = monthDayKey(viewed, day);
        const count = rowsByDay.get(key)?.length ?? 0;
        const tint = blockHeatOpacity(count);
        return (
          <button
            key={day}
            type="button"
            disabled={key > todayKey}
            aria-label={`${formatWeekdayMonthDay(viewed, day)}: ${count} ${count === 1 ? 'block' : 'blocks'}`}
            aria-pressed={day === selectedDay}
            aria-current={key === todayKey ? 'date' : undefined}
            onClick={() => onSelect(day)}
            onKeyDown={(event) => goOn(event, day)}
            style={
              tint > 0
                ? { background: `color-mix(in srgb, var(--heat) ${tint * 100}%, transparent)` }
                : undefined
            }
            className={cx(
              CELL,
              'font-medium enabled:hover:bg-hover enabled:hover:ring-1 enabled:hover:ring-faint disabled:font-normal disabled:text-faint aria-pressed:ring-2! aria-pressed:ring-text!',
              key === todayKey && 'font-semibold underline decoration-2 underline-offset-4',
            )}
          >
            {day}
          </button>
        );
      })}
    </div>
  );
}

import { daysIntoWeek, WEEK } from '@workmosaic/shared';
import { CalendarDays, ChevronLeft, ChevronRight } from 'lucide-react';
import { type KeyboardEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { Button, cx, IconButton, Popover } from '../kit/index.ts';
import {
  addLocalDays,
  DAYS_BY_ARROW,
  formatLongDate,
  hostDateKey,
  MONTH_NAMES,
  WEEKDAY_LETTERS,
} from '../time/index.ts';
import { useToday } from '../timeline/index.ts';

export const isSameMonth = (a: Date, b: Date): boolean =>
  a.getFullYear() === b.getFullYear() && a.getMonth() === b.getMonth();

/** The first of a month, some months earlier. */
export const subtractMonths = (date: Date, months: number): Date =>
  new Date(date.getFullYear(), date.getMonth() - months, 1);

const CELLS = 42;

interface PickerProps {
  date: Date;
  onPick: (date: Date) => void;
}

export function MonthDayPicker({ date, onPick }: PickerProps) {
  const [turnedTo, setMonth] = useState<Date>();
  const month = turnedTo ?? subtractMonths(date, 0);
  const today = useToday();
  const [selectedKey, todayKey] = [hostDateKey(date), hostDateKey(today)];
  const leading = daysIntoWeek(month.getDay());
  const days = Array.from({ length: CELLS }, (_, index) => addLocalDays(month, index - leading));
  const grid = useRef<HTMLDivElement>(null);

  const goOn = (event: KeyboardEvent, from: Date) => {
    const step = DAYS_BY_ARROW[event.key];
    if (!step) return;
    event.preventDefault();
    const day = addLocalDays(from, step);
    if (day > today) return;
    if (!isSameMonth(day, month)) flushSync(() => setMonth(subtractMonths(day, 0)));
    grid.current?.querySelector<HTMLElement>(`[data-day="${hostDateKey(day)}"]`)?.focus();
  };

  return (
    <div className="w-56">
      <div className="mb-2 flex items-center justify-between">
        <IconButton
          size="small"
          label="Previous month"
          icon={<ChevronLeft />}
          onClick={() => setMonth(subtractMonths(month, 1))}
        />
        <span aria-live="polite" className="font-medium">
          {MONTH_NAMES[month.getMonth()]} {month.getFullYear()}
        </span>
        <IconButton
          size="small"
          label="Next month"
          icon={<ChevronRight />}
          disabled={isSameMonth(month, today)}
          onClick={() => setMonth(subtractMonths(month, -1))}
        />
      </div>
      <div ref={grid} className="grid grid-cols-7 text-center">
        {WEEK.map((weekday) => (
          <span key={weekday} aria-hidden className="py-1 text-11 text-faint">
            {WEEKDAY_LETTERS[weekday]}
          </span>
        ))}
        {days.map((day) => {
          const key = hostDateKey(day);
          const isSelected = key === selectedKey;
          return (
            <button
              key={key}
              type="button"
              aria-label={formatLongDate(day.toISOString())}
              aria-pressed={isSelected}
              aria-current={key === todayKey ? 'date' : undefined}
              data-day={key}
              disabled={day > today}
              onClick={() => onPick(day)}
              onKeyDown={(event) => goOn(event, day)}
              className={cx(
                'tabular grid size-8 place-items-center rounded-control text-12 hover:bg-hover disabled:opacity-40 disabled:hover:bg-transparent',
                !isSameMonth(day, month) && 'text-faint',
                isSelected && 'chosen',
                !isSelected && key === todayKey && 'font-semibold text-accent',
              )}
            >
              {day.getDate()}
            </button>
          );
        })}
      </div>
      <Button look="quiet" size="small" className="mt-2 w-full" onClick={() => onPick(today)}>
        Today
      </Button>
    </div>
  );
}

export function JumpToDayPopover({ date, onPick }: PickerProps) {
  const [open, setOpen] = useState(false);
  return (
    <Popover
      label="Jump to a day"
      align="start"
      open={open}
      onOpenChange={setOpen}
      trigger={<IconButton label="Jump to a day" icon={<CalendarDays />} />}
    >
      <MonthDayPicker
        date={date}
        onPick={(picked) => {
          setOpen(false);
          onPick(picked);
        }}
      />
    </Popover>
  );
}

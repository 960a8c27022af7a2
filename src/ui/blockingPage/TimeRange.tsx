import type { Schedule } from '@workmosaic/shared';
import { type KeyboardEvent, type PointerEvent, useRef, useState } from 'react';
import { displayToEnd, endToDisplay, MINUTES_PER_DAY, SCHEDULE_STEP_MINUTES } from '../blocking/index.ts';
import { cx } from '../kit/index.ts';
import { formatHour, formatMinuteOfDay } from '../time/index.ts';

type Times = Pick<Schedule, 'startTime' | 'endTime'>;
type Thumb = 'start' | 'end';
/** Minutes as the range shows them: an end at midnight is 1440. */
type Range = Record<Thumb, number>;

const MARKED_HOURS = [0, 6, 12, 18, 24];
const THUMB_NAMES = { start: 'Start time', end: 'End time' };
const KEY_STEPS: Record<string, number> = { ArrowLeft: -1, ArrowDown: -1, ArrowRight: 1, ArrowUp: 1 };
/** Closer than this, two labels would cover each other. */
const CROWDED_MINUTES = 150;

const percent = (minute: number) => `${(minute / MINUTES_PER_DAY) * 100}%`;

const rangeOf = ({ startTime, endTime }: Times): Range =>
  startTime === endTime
    ? { start: 0, end: MINUTES_PER_DAY }
    : { start: startTime, end: endToDisplay(endTime) };

/** A thumb stays on the quarter hours, within the day and a step away from the other. */
function moved(range: Range, thumb: Thumb, toMinute: number): Range {
  const step = SCHEDULE_STEP_MINUTES;
  const [least, most] = thumb === 'start' ? [0, range.end - step] : [range.start + step, MINUTES_PER_DAY];
  const minute = Math.min(most, Math.max(least, Math.round(toMinute / step) * step));
  return { ...range, [thumb]: Math.max(0, minute) };
}

interface Props {
  times: Times;
  /** For each key, and for a drag once it ends. */
  onChange: (times: Times) => void;
}

export function TimeRange({ times, onChange }: Props) {
  const track = useRef<HTMLDivElement>(null);
  const [dragged, setDragged] = useState<Range | null>(null);
  const stored = rangeOf(times);
  const range = dragged ?? stored;
  const { start, end } = range;
  // The browser extension can set hours that pass midnight.
  const stretches =
    start < end
      ? [[start, end]]
      : [
          [0, end],
          [start, MINUTES_PER_DAY],
        ];
  const isCrowded = Math.abs(end - start) < CROWDED_MINUTES;

  const write = (next: Range) => {
    if (next.start === stored.start && next.end === stored.end) return;
    onChange({ startTime: next.start, endTime: displayToEnd(next.end) });
  };
  const handlersOf = (thumb: Thumb) => ({
    onPointerDown(event: PointerEvent) {
      event.currentTarget.setPointerCapture(event.pointerId);
      setDragged(stored);
    },
    onPointerMove({ clientX }: PointerEvent) {
      if (!dragged || !track.current) return;
      const { left, width } = track.current.getBoundingClientRect();
      setDragged(moved(dragged, thumb, ((clientX - left) / width) * MINUTES_PER_DAY));
    },
    onPointerUp() {
      setDragged(null);
      write(range);
    },
    onPointerCancel: () => setDragged(null),
    onKeyDown(event: KeyboardEvent) {
      const steps = KEY_STEPS[event.key];
      if (!steps) return;
      event.preventDefault();
      write(moved(range, thumb, range[thumb] + steps * SCHEDULE_STEP_MINUTES));
    },
  });

  return (
    <div className="mx-13 pt-8 pb-7">
      <div ref={track} className="relative h-1.5 rounded-full bg-line">
        {stretches.map(([from, to]) => (
          <div
            key={from}
            style={{ left: percent(from), width: percent(to - from) }}
            className="absolute h-full rounded-full bg-accent-fill"
          />
        ))}
        {(['start', 'end'] as const).map((thumb) => {
          const time = formatMinuteOfDay(displayToEnd(range[thumb]));
          const isLeft = range[thumb] === Math.min(start, end);
          return (
            <div
              key={thumb}
              role="slider"
              tabIndex={0}
              aria-label={`${THUMB_NAMES[thumb]} ${time}`}
              aria-valuemin={0}
              aria-valuemax={MINUTES_PER_DAY}
              aria-valuenow={range[thumb]}
              aria-valuetext={time}
              {...handlersOf(thumb)}
              style={{ left: percent(range[thumb]) }}
              className="-translate-1/2 absolute top-1/2 grid size-7 touch-none place-items-center rounded-full -outline-offset-2!"
            >
              <span className="size-4 rounded-full border-2 border-accent-fill bg-card" />
              <span
                className={cx(
                  'tabular absolute bottom-full whitespace-nowrap px-0.5 font-medium text-12',
                  isCrowded && (isLeft ? 'right-1/2' : 'left-1/2'),
                )}
              >
                {time}
              </span>
            </div>
          );
        })}
        {MARKED_HOURS.map((hour) => (
          <span
            key={hour}
            style={{ left: percent(hour * 60) }}
            className="-translate-x-1/2 pointer-events-none absolute top-4.5 whitespace-nowrap text-11 text-faint"
          >
            {formatHour(hour % 24)}
          </span>
        ))}
      </div>
    </div>
  );
}

import { cloneElement, memo, type ReactElement } from 'react';
import { cx } from '../kit/index.ts';
import { formatLocalTime } from '../time/index.ts';
import { heightInPixels } from './calendarSetup.ts';
import type { CalendarEvent } from './dayEvents.ts';

const LINE_PX = 15;
/** A single line still reads with the room above and below its letters cut off. */
const LEAST_LINE_PX = 12;
/** The margin above a title that has more lines below it, and the gap to the next block. */
const AIR_PX = 3;
const MAX_TITLE_LINES = 3;
/** Has the browser note when a title is drawn: the start of the program is measured up to the first one. */
const NOTED = { elementtiming: 'timeline' };

interface FaceProps {
  event: CalendarEvent;
  /** How many lines of text fit into the block. */
  lines: number;
}

/** Compares what is drawn: when the day's last task grows, all events of the day are new objects. */
const looksAlike = ({ event: a, lines }: FaceProps, { event: b, ...other }: FaceProps) =>
  lines === other.lines &&
  a.title === b.title &&
  +a.start === +b.start &&
  +a.end === +b.end &&
  a.resource.is_live === b.resource.is_live;

/** The inside of a block on the grid: its title, then its time, then more lines of the title, as room allows. */
const EventFace = memo(function EventFace({ event, lines }: FaceProps) {
  const { title, start, end, resource } = event;
  if (lines === 0) return <span className="sr-only">{title}</span>;
  const titleLines = Math.min(lines - 1, MAX_TITLE_LINES);
  const face = (
    <>
      <span
        {...NOTED}
        dir="auto"
        className={cx('block-title', lines > 1 && 'has-air', titleLines > 1 && 'is-wrapped')}
        style={{ WebkitLineClamp: titleLines }}
      >
        {resource.is_live && <span role="img" aria-label="In progress" className="live-dot" />}
        {title}
      </span>
      {lines > 1 && (
        <span className="block-time">
          {formatLocalTime(start)} <span>– {formatLocalTime(end)}</span>
        </span>
      )}
    </>
  );
  return lines > 2 ? <span className="block-face">{face}</span> : face;
}, looksAlike);

interface FrameProps {
  event: CalendarEvent;
  style: { height: number };
  children?: ReactElement;
}

/** Puts the face right into the block's own element: without the grid's two around it hundreds of blocks draw faster. */
export function EventFrame({ event, style, children }: FrameProps) {
  const heightPx = heightInPixels(style);
  const lines = heightPx < LEAST_LINE_PX ? 0 : Math.max(1, Math.floor((heightPx - AIR_PX) / LINE_PX));
  return children && cloneElement(children, undefined, <EventFace event={event} lines={lines} />);
}

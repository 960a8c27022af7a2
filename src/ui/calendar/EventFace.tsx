import { ONE_HOUR_MS } from '@workmosaic/shared';
import { cloneElement, memo, type ReactElement } from 'react';
import { cx } from '../kit/index.ts';
import { formatLocalTime } from '../time/index.ts';
import { HOUR_PX } from './calendarSetup.ts';
import type { CalendarEvent } from './dayEvents.ts';

const LINE_PX = 15;
const MAX_TITLE_LINES = 3;

interface FaceProps {
  event: CalendarEvent;
}

/** A day's events are all made anew when its last task grows. */
const looksAlike = ({ event: a }: FaceProps, { event: b }: FaceProps) =>
  a.title === b.title &&
  +a.start === +b.start &&
  +a.end === +b.end &&
  a.resource.is_live === b.resource.is_live;

/** The inside of a block on the grid: its title, then its time, then more lines of the title, as room allows. */
const EventFace = memo(function EventFace({ event }: FaceProps) {
  const { title, start, end, resource } = event;
  const heightPx = ((end.getTime() - start.getTime()) / ONE_HOUR_MS) * HOUR_PX;
  const lines = Math.floor(heightPx / LINE_PX);
  const titleLines = Math.min(lines - 1, MAX_TITLE_LINES);
  const face = (
    <>
      <span
        dir="auto"
        className={cx('block-title', lines > 1 && 'has-air', titleLines > 1 && 'is-wrapped')}
        style={{ WebkitLineClamp: titleLines }}
      >
        {resource.is_live && <span role="img" aria-label="In progress" className="live-dot" />}
        {title}
      </span>
      {lines > 1 && (
        <span className="block-time">
          {formatLocalTime(start)} – {formatLocalTime(end)}
        </span>
      )}
    </>
  );
  return lines > 2 ? <span className="block-face">{face}</span> : face;
}, looksAlike);

/** Puts the face right into the block's own element: without the grid's two around it hundreds of blocks draw faster. */
export function EventFrame({ event, children }: { event: CalendarEvent; children?: ReactElement }) {
  return children && cloneElement(children, undefined, <EventFace event={event} />);
}

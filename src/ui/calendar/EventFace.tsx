import { formatLocalTime } from '../time/index.ts';
import type { CalendarEvent } from './dayEvents.ts';

/** The inside of a block on the grid: its title, and its time where there is room for it. */
export function EventFace({ event }: { event: CalendarEvent }) {
  const { title, start, end, resource } = event;
  return (
    <>
      <span className="block-title">
        {resource.is_live && <span role="img" aria-label="In progress" className="live-dot" />}
        {title}
      </span>
      <span className="block-time">
        {formatLocalTime(start)} – {formatLocalTime(end)}
      </span>
    </>
  );
}

import {
  cloneElement,
  type HTMLAttributes,
  type KeyboardEvent,
  memo,
  type ReactElement,
  useContext,
  useSyncExternalStore,
} from 'react';
import { cx } from '../kit/index.ts';
import { formatLocalTime, formatTimeRange } from '../time/index.ts';
import { heightInPixels, LEAST_LINE_PX } from './calendarSetup.ts';
import { ChosenBlockContext } from './contexts.ts';
import type { CalendarEvent } from './dayEvents.ts';
import type { Box } from './roomForLines.ts';

const LINE_PX = 15;
/** The margin above a title that has more lines below it, and the gap to the next block. */
const AIR_PX = 3;
const MAX_TITLE_LINES = 3;
/** Has the browser note when a title is drawn: the start of the program is measured up to the first one. */
const NOTED = { elementtiming: 'timeline' };

/** "9:08 – 10:48 AM", or in a narrow column "9:08 AM" and "– 10:48 AM" below each other. */
function BlockTime({ start, end }: Pick<CalendarEvent, 'start' | 'end'>) {
  return (
    <span className="block-time">
      <span className="whole-time">{formatTimeRange(start, end)}</span>
      <span className="part-of-time">{formatLocalTime(start)}</span>
      <span className="part-of-time">– {formatLocalTime(end)}</span>
    </span>
  );
}

/** Shorter words fit into any column in which a title has more than one line. */
const LONG_WORD = /(\S{7,})/;

/** A title whose long words end in "…" where they have no room; a browser would break them in the middle. */
const wordsOf = (title: string) =>
  title.split(LONG_WORD).map((text, index) =>
    index % 2 === 0 ? (
      text
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: the words of one text
      <span key={index} className="long-word">
        {text}
      </span>
    ),
  );

interface FaceProps {
  event: CalendarEvent;
  /** How many lines of text fit into the block. */
  lines: number;
  /** The height of a line: less than usual where a single one hardly fits. */
  linePx: number;
}

/** The smallest size of text, whose letters aren't cut off in so low a line. */
const tightLine = (linePx: number) => ({ lineHeight: `${linePx}px`, fontSize: 11 });

/** The inside of a block on the grid: its title, then its time, then more lines of the title, as room allows. */
function EventFace({ event, lines, linePx }: FaceProps) {
  const { title, start, end, resource } = event;
  if (lines === 0) return <span className="sr-only">{title}</span>;
  const titleLines = Math.min(lines - 1, MAX_TITLE_LINES);
  const face = (
    <>
      <span
        {...NOTED}
        dir="auto"
        className={cx('block-title', lines > 1 && 'has-air', titleLines > 1 && 'is-wrapped')}
        style={{ WebkitLineClamp: titleLines, ...(linePx < LINE_PX && tightLine(linePx)) }}
      >
        {resource.is_live && <span role="img" aria-label="In progress" className="live-dot" />}
        {titleLines > 1 ? wordsOf(title) : title}
      </span>
      {lines > 1 && <BlockTime start={start} end={end} />}
    </>
  );
  return lines > 1 ? (
    <span className="block-face" style={{ maxHeight: lines * LINE_PX + AIR_PX }}>
      {face}
    </span>
  ) : (
    face
  );
}

interface FrameProps {
  event: CalendarEvent;
  style: Box;
  /** The event's time in words. */
  label?: string;
  continuesPrior?: boolean;
  continuesAfter?: boolean;
  children?: ReactElement<HTMLAttributes<HTMLElement>>;
}

/** The grid makes new handlers and elements at each drawing, but what they do and show depends on these alone. */
const looksAlike = (a: FrameProps, b: FrameProps) =>
  a.event === b.event &&
  a.label === b.label &&
  a.continuesPrior === b.continuesPrior &&
  a.continuesAfter === b.continuesAfter &&
  a.style.top === b.style.top &&
  a.style.height === b.style.height &&
  a.style.width === b.style.width &&
  a.style.xOffset === b.style.xOffset;

/** Puts the face right into the block's own element: without the grid's two around it hundreds of blocks draw faster. */
export const EventFrame = memo(function EventFrame({ event, style, children }: FrameProps) {
  const heightPx = heightInPixels(style);
  const lines = heightPx < LEAST_LINE_PX - 0.5 ? 0 : Math.max(1, Math.floor((heightPx - AIR_PX) / LINE_PX));
  const linePx = Math.min(LINE_PX, Math.round(heightPx) - 1);
  const chosen = useContext(ChosenBlockContext);
  const isChosen = useSyncExternalStore(chosen.subscribe, () => chosen.is(event.resource.key));
  if (!children) return null;
  const choose = () => chosen.choose(event.resource);
  const onKeyDown = (pressed: KeyboardEvent) => {
    if (!['Enter', ' '].includes(pressed.key)) return;
    pressed.preventDefault();
    choose();
  };
  return cloneElement(
    children,
    // The grid's own handlers would have it draw itself anew.
    { className: cx(children.props.className, isChosen && 'rbc-selected'), onClick: choose, onKeyDown },
    <EventFace event={event} lines={lines} linePx={linePx} />,
  );
}, looksAlike);

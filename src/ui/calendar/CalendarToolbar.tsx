import { Check, ChevronLeft, ChevronRight, Copy } from 'lucide-react';
import { useContext } from 'react';
import type { ToolbarProps } from 'react-big-calendar';
import { cx, IconButton, Tabs, Tooltip } from '../kit/index.ts';
import { CALENDAR_VIEW_TABS, type TimelineView } from './calendarSetup.ts';
import { CopyControlContext } from './contexts.ts';
import type { CalendarEvent } from './dayEvents.ts';
import { JumpToDayPopover } from './JumpToDay.tsx';

type Props = Pick<ToolbarProps<CalendarEvent>, 'date' | 'label' | 'onNavigate'> & {
  view: string;
  onView: (view: never) => void;
};

export function CalendarToolbar({ date, label, view, onNavigate, onView }: Props) {
  const copy = useContext(CopyControlContext);
  return (
    <div className="mb-3 flex items-center gap-1 max-lg:flex-wrap">
      <IconButton label="Previous" icon={<ChevronLeft />} onClick={() => onNavigate('PREV')} />
      <IconButton label="Next" icon={<ChevronRight />} onClick={() => onNavigate('NEXT')} />
      <JumpToDayPopover date={date} onPick={(day) => onNavigate('DATE', day)} />
      <span
        aria-live="polite"
        className={cx('ml-2 truncate font-medium text-15', copy?.armed && 'text-accent')}
      >
        {copy?.armed ? 'Click a day to copy · Esc to cancel' : label}
      </span>
      <div className="ml-auto flex items-center gap-2">
        <Tabs
          label="Calendar range"
          value={view as TimelineView}
          options={CALENDAR_VIEW_TABS}
          onChange={(next) => onView(next as never)}
        />
        {copy && <CopyButton {...copy} />}
      </div>
    </div>
  );
}

function CopyButton({
  armed,
  copied,
  toggle,
  week,
}: NonNullable<React.ContextType<typeof CopyControlContext>>) {
  const tip = week
    ? 'Copy this week as markdown, to paste into an AI'
    : armed
      ? 'Click a day to copy'
      : 'Copy a day as markdown, to paste into an AI';
  return (
    <Tooltip text={tip}>
      <button
        type="button"
        aria-label={week ? 'Copy this week for AI' : 'Copy a day for AI'}
        aria-pressed={armed}
        onClick={toggle}
        className="choice aria-pressed:chosen grid size-8 place-items-center rounded-control [&_svg]:size-4"
      >
        {copied ? <Check aria-hidden className="text-good" /> : <Copy aria-hidden />}
      </button>
    </Tooltip>
  );
}

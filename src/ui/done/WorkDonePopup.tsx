import { ChevronRight } from 'lucide-react';
import { useState } from 'react';
import { cx, Dialog, FailedRead } from '../kit/index.ts';
import { formatDayTitle, formatMinuteOfDay } from '../time/index.ts';
import { DoneIcon } from './DoneIcon.tsx';
import {
  type DoneEntry,
  doneEntryMinute,
  entryPlaces,
  noEntriesText,
  sortDoneEntries,
  threadLabel,
} from './entries.ts';
import { DonePlaceButton } from './placeViews.tsx';
import { useDayDoneEntries } from './useDayDoneEntries.ts';

export function DoneEntryRow(props: { entry: DoneEntry; expanded: boolean; onToggle: () => void }) {
  const { entry, expanded, onToggle } = props;
  const places = entryPlaces(entry);
  const head = (
    <>
      <DoneIcon kind={entry.kind} />
      <span className="min-w-0 flex-1">
        <span dir="auto" className="wrap-anywhere block">
          {entry.title}
        </span>
        <span className="block truncate text-12 text-soft">{threadLabel(entry)}</span>
      </span>
      <span className="tabular shrink-0 text-12 text-soft">{formatMinuteOfDay(doneEntryMinute(entry))}</span>
    </>
  );
  const look = 'flex w-full items-center gap-2 rounded-control px-2 py-1.5 text-left';
  if (places.length === 0) return <li className={look}>{head}</li>;
  return (
    <li>
      <button
        type="button"
        aria-expanded={expanded}
        onClick={onToggle}
        className={cx(look, 'hover:bg-hover')}
      >
        {head}
        <ChevronRight
          aria-hidden
          className={cx(
            'size-4 shrink-0 text-faint transition-transform duration-150',
            expanded && 'rotate-90',
          )}
        />
      </button>
      {expanded && (
        <ul aria-label="Where it happened" className="pb-2 pl-6">
          {places.map((place) => (
            <li key={place.key}>
              <DonePlaceButton place={place} />
            </li>
          ))}
        </ul>
      )}
    </li>
  );
}

function countLine(entries: readonly DoneEntry[]): string | undefined {
  if (entries.length === 0) return undefined;
  const done = entries.filter(({ kind }) => kind === 'done').length;
  const others = entries.length - done;
  return `${done} done${others > 0 ? `, ${others} in progress` : ''}`;
}

/** Everything that got done on a day, with the places where it happened. */
export function WorkDonePopup(props: { localDate: string; timezone: string; onClose: () => void }) {
  const { answer: done, failed, refresh } = useDayDoneEntries(props.localDate);
  const [expanded, setExpanded] = useState<number | null>(null);
  const entries = done?.entries ?? [];
  return (
    <Dialog
      open
      onClose={props.onClose}
      label="Work done"
      title={formatDayTitle(props.localDate, props.timezone)}
      description={countLine(entries)}
    >
      <div className="min-h-30">
        {failed && <FailedRead onRetry={refresh} />}
        {done && entries.length === 0 && <p className="text-soft">{noEntriesText(done)}</p>}
        <ul>
          {sortDoneEntries(entries).map((entry, index) => (
            <DoneEntryRow
              // biome-ignore lint/suspicious/noArrayIndexKey: entries have no id and never change their order
              key={index}
              entry={entry}
              expanded={index === expanded}
              onToggle={() => setExpanded((open) => (open === index ? null : index))}
            />
          ))}
        </ul>
      </div>
    </Dialog>
  );
}

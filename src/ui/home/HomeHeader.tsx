import { activeSecondsOf } from '@workmosaic/shared';
import { memo } from 'react';
import { Card, Placeholder } from '../kit/index.ts';
import { blockStyle } from '../surfaces/index.ts';
import type { TaskRow } from '../timeline/index.ts';

/** "<1m", "45m", "1h", "1h 1m" */
export function formatElapsed(seconds: number): string {
  const minutes = Math.round(seconds / 60);
  if (minutes < 1) return '<1m';
  const [hours, rest] = [Math.floor(minutes / 60), minutes % 60];
  if (hours === 0) return `${rest}m`;
  return rest === 0 ? `${hours}h` : `${hours}h ${rest}m`;
}

export const rowDotColor = (row: TaskRow): string =>
  blockStyle({
    title: row.title,
    surfaces: row.surfaces ?? [],
    is_user: row.source === 'user',
    is_mixed: false,
  });

/** The stored row that began last, of whatever day. */
function latestRow(rows: readonly TaskRow[]): TaskRow | undefined {
  let latest: TaskRow | undefined;
  for (const row of rows) {
    if (!row.is_live && (!latest || row.occurred_at > latest.occurred_at)) latest = row;
  }
  return latest;
}

interface HomeHeaderProps {
  live: TaskRow | null;
  rows: readonly TaskRow[];
  /** The rows could not be read: that there are none says nothing. */
  rowsFailed?: boolean;
  /** Absent until the day's spans were read; null when they could not be. */
  workSeconds: number | null | undefined;
}

function whyNoTask({ rowsFailed, workSeconds }: HomeHeaderProps): string {
  if (rowsFailed || workSeconds === null) return "Can't be read right now";
  if (workSeconds === undefined) return '';
  return workSeconds > 0 ? 'Your first task gets its name in a few minutes' : 'Nothing tracked yet';
}

/** What the person is on, and how much of today went to work. */
export const HomeHeader = memo(function HomeHeader(props: HomeHeaderProps) {
  const { live, rows, workSeconds } = props;
  const task = live ?? latestRow(rows);
  return (
    <Card className="flex items-center gap-6 px-5 py-4">
      <div className="min-w-0 flex-1">
        <p className="text-12 text-soft">{task && !live ? 'Last task' : 'Current task'}</p>
        {task ? (
          <p className="flex h-7 items-center gap-2.5">
            <span
              aria-hidden
              className={`size-2.5 shrink-0 rounded-full ${live ? 'animate-breathe' : ''}`}
              style={{ background: rowDotColor(task) }}
            />
            <span dir="auto" className="truncate font-semibold text-15" title={task.title}>
              {task.title}
            </span>
            <span className="tabular shrink-0 text-soft">{formatElapsed(activeSecondsOf(task))}</span>
          </p>
        ) : (
          <p className="flex h-7 items-center text-15 text-soft">{whyNoTask(props)}</p>
        )}
      </div>
      <div className="shrink-0 text-right">
        <p className="text-12 text-soft">Work hours</p>
        {workSeconds === undefined ? (
          <Placeholder className="ml-auto h-7 w-16" />
        ) : (
          <p className="tabular h-7 font-semibold text-20">
            {workSeconds === null ? '–' : formatElapsed(workSeconds)}
          </p>
        )}
      </div>
    </Card>
  );
});

import { formatCount } from '@workmosaic/shared';
import { useEffect, useState } from 'react';
import type { BlockRow } from '../../bridge/storeRows.ts';
import { type BlockActions, BlockEventRow, formatShortAgo } from '../blocking/index.ts';
import { Button } from '../kit/index.ts';
import { ListNote } from './parts.tsx';

/** A day can hold hundreds, of which a dozen are in sight. */
const ROWS_AT_ONCE = 50;

export interface DayFigures {
  blocks: number;
  unblocks: number;
}

interface Props {
  dateLabel: string;
  relativeLabel: string;
  figures: DayFigures;
  /** Null while they are read. */
  rows: readonly BlockRow[] | null;
  actions: BlockActions;
}

export function FocusDayDetail({ dateLabel, relativeLabel, figures, rows, actions }: Props) {
  return (
    <>
      <div className="flex h-8 shrink-0 items-center gap-2">
        <h2 className="font-semibold">{dateLabel}</h2>
        <span className="text-12 text-soft">{relativeLabel}</span>
      </div>
      <p className="flex gap-5 border-line border-b pb-3 text-soft">
        {(['blocks', 'unblocks'] as const).map((unit) => (
          <span key={unit}>
            <span className="tabular font-semibold text-20 text-text">{formatCount(figures[unit])}</span>{' '}
            {unit}
          </span>
        ))}
      </p>
      <h3 className="mt-3 mb-1 font-medium text-12 text-soft">
        Blocks{' '}
        {rows?.length ? <span className="tabular ml-1 text-faint">{formatCount(rows.length)}</span> : null}
      </h3>
      {rows?.length === 0 && <ListNote>No blocks on this day.</ListNote>}
      {rows?.length ? <RecentBlocksList rows={rows} actions={actions} /> : null}
    </>
  );
}

function RecentBlocksList({ rows, actions }: { rows: readonly BlockRow[]; actions: BlockActions }) {
  const { addedIds, ...onActions } = actions;
  const [expandedId, setExpandedId] = useState<string | null>(null);
  const [shownCount, setShownCount] = useState(ROWS_AT_ONCE);
  useEffect(() => {
    const fold = ({ key }: KeyboardEvent) => key === 'Escape' && setExpandedId(null);
    // Ahead of the row's detail, which keeps keys to itself.
    window.addEventListener('keydown', fold, true);
    return () => window.removeEventListener('keydown', fold, true);
  }, []);

  return (
    <div className="-mx-2 min-h-0 flex-1 overflow-y-auto p-1">
      <ul>
        {rows.slice(0, shownCount).map((row) => (
          <BlockEventRow
            key={row.id}
            row={row}
            brief={formatShortAgo(row.occurred_at)}
            added={addedIds.has(row.id)}
            expanded={row.id === expandedId}
            onToggle={(id) => setExpandedId(id === expandedId ? null : id)}
            {...onActions}
          />
        ))}
      </ul>
      {rows.length > shownCount && (
        <Button
          look="quiet"
          size="small"
          className="w-full"
          onClick={() => setShownCount(shownCount + ROWS_AT_ONCE)}
        >
          Show more
        </Button>
      )}
    </div>
  );
}

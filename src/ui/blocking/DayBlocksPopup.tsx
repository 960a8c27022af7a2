import { pluralize } from '@workmosaic/shared';
import { useEffect, useState } from 'react';
import { Dialog, FailedRead } from '../kit/index.ts';
import { useAuthState } from '../state/index.ts';
import { formatDayTitle } from '../time/index.ts';
import { BlockEventRow } from './BlockEventRow.tsx';
import { EmptyDayBlocks } from './EmptyDayBlocks.tsx';
import type { BlockActions } from './useBlockActions.ts';
import { useDayBlocks } from './useDayBlocks.ts';

interface Props extends BlockActions {
  localDate: string;
  timezone: string;
  onClose: () => void;
}

/** A day's blocked distractions. Escape folds the open row first, then closes. */
export function DayBlocksPopup({ localDate, timezone, onClose, addedIds, ...actions }: Props) {
  const { answer: rows, failed, refresh } = useDayBlocks(localDate, useAuthState().user?.id);
  const [expandedId, setExpandedId] = useState<string | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another day folds what was open
  useEffect(() => setExpandedId(null), [localDate]);

  return (
    <Dialog
      open
      onClose={onClose}
      onEscape={expandedId === null ? undefined : () => setExpandedId(null)}
      label="Blocked distractions"
      title={formatDayTitle(localDate, timezone)}
      description={rows?.length ? pluralize(rows.length, 'block') : undefined}
    >
      <div className="min-h-30">
        {failed && <FailedRead onRetry={refresh} />}
        {rows?.length === 0 && <EmptyDayBlocks />}
        <ul>
          {rows?.map((row) => (
            <BlockEventRow
              key={row.id}
              row={row}
              added={addedIds.has(row.id)}
              expanded={row.id === expandedId}
              onToggle={(id) => setExpandedId((open) => (open === id ? null : id))}
              {...actions}
            />
          ))}
        </ul>
      </div>
    </Dialog>
  );
}

import { TriangleAlert } from 'lucide-react';
import { desktopApi } from '../desktopApi.ts';
import { Card, RetryButton } from '../kit/index.ts';
import { useTaskEventsState } from '../state/index.ts';
import { useRequest } from '../useRequest.ts';

/** Stands above an empty timeline whose rows could not be read, so that nobody takes their day for lost. */
export function ReadFailure() {
  const { failed, readSnapshot } = useTaskEventsState();
  const { answer: folder } = useRequest(failed ? 'data folder' : null, () => desktopApi()?.getDataFolder());
  if (!failed) return null;
  return (
    <Card role="alert" className="flex shrink-0 items-center gap-4">
      <span aria-hidden className="grid size-9 shrink-0 place-items-center rounded-card bg-hover text-warn">
        <TriangleAlert className="size-5" />
      </span>
      <div className="min-w-0 flex-1">
        <p className="font-medium">Your timeline can't be read right now</p>
        <p className="text-soft">
          Workmosaic leaves its files as they are and tries again every minute. Until then, new work may not
          be kept. Please check that this folder can be reached, has room and lets you write:
        </p>
        <p className="selectable break-all text-12">{folder}</p>
      </div>
      <RetryButton onRetry={readSnapshot} />
    </Card>
  );
}

import { TriangleAlert } from 'lucide-react';
import { Card, RetryButton } from '../kit/index.ts';
import { useTaskEventsState } from '../state/index.ts';

/** Stands above an empty timeline whose rows could not be read, so that nobody takes their day for lost. */
export function ReadFailure() {
  const { failed, readSnapshot } = useTaskEventsState();
  if (!failed) return null;
  return (
    <Card role="alert" className="flex shrink-0 items-center gap-4">
      <span aria-hidden className="grid size-9 shrink-0 place-items-center rounded-card bg-hover text-warn">
        <TriangleAlert className="size-5" />
      </span>
      <div className="min-w-0 flex-1">
        <p className="font-medium">Your timeline can't be read right now</p>
        <p className="text-soft">
          Your recorded work stays on this computer. Workmosaic tries again every minute.
        </p>
      </div>
      <RetryButton onRetry={readSnapshot} />
    </Card>
  );
}

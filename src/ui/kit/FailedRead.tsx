import { TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { Button } from './Button.tsx';

/** Stands in the place of what could not be read, so that nobody takes it for empty. */
export function FailedRead({ onRetry }: { onRetry: () => Promise<unknown> }) {
  const [busy, setBusy] = useState(false);
  const retry = async () => {
    setBusy(true);
    await onRetry();
    setBusy(false);
  };
  return (
    <div className="flex min-h-7 items-center gap-2 text-soft">
      <TriangleAlert aria-hidden className="size-4 shrink-0 text-warn" />
      Couldn't be read.
      <Button look="quiet" size="small" busy={busy} onClick={() => void retry()}>
        Try again
      </Button>
    </div>
  );
}

import { TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { Button, type ButtonProps } from './Button.tsx';

interface Retry {
  /** Must not fail. */
  onRetry: () => Promise<unknown>;
}

export function RetryButton({ onRetry, ...look }: Retry & Pick<ButtonProps, 'look' | 'size'>) {
  const [busy, setBusy] = useState(false);
  const retry = async () => {
    setBusy(true);
    await onRetry();
    setBusy(false);
  };
  return (
    <Button {...look} busy={busy} onClick={() => void retry()}>
      Try again
    </Button>
  );
}

/** Replaces unreadable content, which would otherwise look empty. */
export function FailedRead({ onRetry }: Retry) {
  return (
    <div className="flex min-h-7 items-center gap-2 text-soft">
      <TriangleAlert aria-hidden className="size-4 shrink-0 text-warn" />
      Couldn't be read.
      <RetryButton look="quiet" size="small" onRetry={onRetry} />
    </div>
  );
}

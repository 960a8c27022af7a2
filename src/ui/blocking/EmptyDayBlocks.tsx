import { ShieldCheck } from 'lucide-react';

export function EmptyDayBlocks() {
  return (
    <p className="flex items-center gap-2 py-2 text-soft">
      <ShieldCheck aria-hidden className="size-4 shrink-0 text-faint" />
      Nothing blocked on this day.
    </p>
  );
}

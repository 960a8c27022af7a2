import { CircleCheck, CircleDashed } from 'lucide-react';

export function DoneIcon({ kind }: { kind: string }) {
  return kind === 'done' ? (
    <CircleCheck role="img" aria-label="Done" className="size-4 shrink-0 text-good" />
  ) : (
    <CircleDashed role="img" aria-label="In progress" className="size-4 shrink-0 text-accent" />
  );
}

import { ArrowLeft } from 'lucide-react';
import { type FormEvent, type ReactNode, useEffect, useRef } from 'react';
import { Button } from '../kit/index.ts';

export interface AccountFormProps {
  isBusy: boolean;
  backLabel: string;
  onBack: () => void;
  onSubmit: () => unknown;
  children: ReactNode;
}

/** A step on the way to an account, with the way back. */
export function AccountForm({ isBusy, backLabel, onBack, onSubmit, children }: AccountFormProps) {
  const form = useRef<HTMLFormElement>(null);
  // A field loses the focus while it is disabled.
  useEffect(() => {
    if (!isBusy) form.current?.querySelector('input')?.focus();
  }, [isBusy]);
  const submit = (event: FormEvent) => {
    event.preventDefault();
    onSubmit();
  };
  return (
    <form ref={form} onSubmit={submit} noValidate>
      <fieldset disabled={isBusy} className="flex min-w-0 flex-col gap-3">
        <Button look="quiet" size="small" icon={<ArrowLeft />} className="-ml-2 self-start" onClick={onBack}>
          {backLabel}
        </Button>
        {children}
      </fieldset>
    </form>
  );
}

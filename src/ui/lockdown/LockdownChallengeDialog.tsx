import { type FormEvent, type ReactNode, useState } from 'react';
import { Button, type ButtonProps, Dialog, TextField } from '../kit/index.ts';
import { matchesPhrase } from './phrases.ts';

export interface ChallengeProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  phrase: string;
  title: string;
  description: string;
  confirmLabel?: string;
  confirmVariant?: ButtonProps['look'];
  icon?: ReactNode;
  onConfirm: () => void;
}

export function LockdownChallengeDialog(props: ChallengeProps) {
  const { open, onOpenChange, title, description, icon } = props;
  return (
    <Dialog
      open={open}
      onClose={() => onOpenChange(false)}
      icon={icon}
      title={title}
      description={description}
      width="card"
      topmost
    >
      <ChallengeForm {...props} />
    </Dialog>
  );
}

/** Lives only while the dialog is open, so nothing typed is left for the next challenge. */
function ChallengeForm({
  phrase,
  confirmLabel = 'Confirm',
  confirmVariant = 'primary',
  onOpenChange,
  onConfirm,
}: ChallengeProps) {
  const [typed, setTyped] = useState('');
  const matches = matchesPhrase(typed, phrase);
  const confirm = (event: FormEvent) => {
    event.preventDefault();
    if (!matches) return;
    onOpenChange(false);
    onConfirm();
  };
  return (
    <form onSubmit={confirm} className="flex flex-col gap-3">
      <p className="wrap-anywhere rounded-control bg-hover px-3 py-2.5 font-medium">"{phrase}"</p>
      <TextField
        label="Unlock phrase"
        hideLabel
        placeholder="Type the phrase above..."
        autoComplete="off"
        spellCheck={false}
        value={typed}
        onChange={(event) => setTyped(event.target.value)}
      />
      <div className="mt-1 flex justify-end gap-2">
        <Button onClick={() => onOpenChange(false)}>Cancel</Button>
        <Button type="submit" look={confirmVariant} disabled={!matches}>
          {confirmLabel}
        </Button>
      </div>
    </form>
  );
}

import { MoreHorizontal, UserRoundPlus } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { Button, Dialog, Menu, type MenuEntry, TextField } from '../kit/index.ts';
import { type TeamAction, useTeamAction } from './useTeamAction.ts';

export function InviteMembersButton(props: { onClick: () => void; title?: string }) {
  return (
    <Button look="primary" icon={<UserRoundPlus />} {...props}>
      Invite members
    </Button>
  );
}

export function ErrorLine({ children }: { children: ReactNode }) {
  return children ? (
    <p role="alert" className="text-12 text-bad">
      {children}
    </p>
  ) : null;
}

interface OptionsMenuProps {
  label: string;
  /** An entry that doesn't apply is false. */
  items: readonly (MenuEntry | false | null | undefined)[];
  disabled?: boolean;
}

export function OptionsMenu({ label, items, disabled }: OptionsMenuProps) {
  const entries = items.filter((item) => !!item);
  if (entries.length === 0) return null;
  const trigger = (
    <Button
      look="quiet"
      aria-label={label}
      title={label}
      disabled={disabled}
      icon={<MoreHorizontal />}
      className="w-8 px-0"
    />
  );
  return <Menu trigger={trigger} entries={entries} closesFirst />;
}

export interface Confirmation extends TeamAction {
  title: string;
  text: string;
  confirmLabel: string;
  destructive?: boolean;
  /** A text that has to be typed exactly before the request can run. */
  typeToConfirm?: string;
}

/** Asks before a request, runs it, and stays open with the reason when it fails. */
export function ConfirmActionDialog(props: Confirmation & { onClose: () => void; children?: ReactNode }) {
  const { title, text, confirmLabel, destructive, typeToConfirm, onClose, children } = props;
  const { run, busy, error, isGone } = useTeamAction();
  const [typed, setTyped] = useState('');
  const onDone: TeamAction['onDone'] = async (answer) => {
    await props.onDone?.(answer);
    if (!isGone()) onClose();
  };
  const footer = (
    <>
      <Button onClick={onClose}>Cancel</Button>
      <Button
        look={destructive ? 'danger' : 'primary'}
        busy={busy}
        disabled={typeToConfirm !== undefined && typed !== typeToConfirm}
        onClick={() => run({ ...props, onDone })}
      >
        {busy ? 'Working...' : confirmLabel}
      </Button>
    </>
  );
  return (
    <Dialog open width="card" title={title} busy={busy} onClose={onClose} footer={footer}>
      <div className="flex flex-col gap-3 [overflow-wrap:anywhere]">
        <p className="text-soft">{text}</p>
        {children}
        {typeToConfirm !== undefined && (
          <>
            <p aria-hidden>
              Type <span className="select-none whitespace-pre-wrap font-mono">{typeToConfirm}</span> to
              confirm:
            </p>
            <TextField
              label={`Type ${typeToConfirm} to confirm:`}
              hideLabel
              autoComplete="off"
              spellCheck={false}
              value={typed}
              onChange={(event) => setTyped(event.target.value)}
            />
          </>
        )}
        <ErrorLine>{error}</ErrorLine>
      </div>
    </Dialog>
  );
}

/** `ask` opens a confirmation; `dialog` is to be drawn. */
export function useConfirmation() {
  const [asked, setAsked] = useState<Confirmation>();
  const ask = (confirmation: Confirmation) => setAsked(confirmation);
  const close = () => setAsked(undefined);
  return { ask, dialog: asked && <ConfirmActionDialog {...asked} onClose={close} /> };
}

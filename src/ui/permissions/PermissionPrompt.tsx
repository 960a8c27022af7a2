import type { ReactNode } from 'react';
import { Button, Dialog } from '../kit/index.ts';

interface PermissionPromptProps {
  title: string;
  body: string;
  icon: ReactNode;
  primary: { label: string; icon?: ReactNode; onClick: () => void };
  onDismiss: () => void;
}

/** Asks for something only the person can grant, with a way to say no. */
export function PermissionPrompt({ title, body, icon, primary, onDismiss }: PermissionPromptProps) {
  return (
    <Dialog open topmost width="card" title={title} onClose={onDismiss}>
      <div className="flex flex-col items-center gap-4 pt-2 text-center">
        <span
          aria-hidden
          className="grid size-14 place-items-center rounded-card bg-accent/15 text-accent [&_svg]:size-6"
        >
          {icon}
        </span>
        <p className="max-w-85 text-soft">{body}</p>
        <div className="flex w-full flex-col gap-2">
          <Button look="primary" size="large" icon={primary.icon} onClick={primary.onClick}>
            {primary.label}
          </Button>
          <Button look="quiet" onClick={onDismiss}>
            Not now
          </Button>
        </div>
      </div>
    </Dialog>
  );
}

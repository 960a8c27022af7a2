import { Circle, CircleCheck, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button, Dialog } from '../kit/index.ts';

export function StepHeading(props: { eyebrow?: string; title: ReactNode; children: ReactNode }) {
  return (
    <div className="mb-6">
      {props.eyebrow && <p className="mb-2 font-medium text-accent">{props.eyebrow}</p>}
      <h1 className="text-balance font-semibold text-28">{props.title}</h1>
      <p className="mt-3 text-15 text-soft leading-5.5">{props.children}</p>
    </div>
  );
}

export function CheckMark({ isOn = true }: { isOn?: boolean }) {
  return isOn ? (
    <CircleCheck aria-hidden className="size-5 shrink-0 animate-appear text-good" />
  ) : (
    <Circle aria-hidden className="size-5 shrink-0 text-faint" strokeWidth={1.5} />
  );
}

export const WarningSign = () => <TriangleAlert aria-hidden className="size-4 shrink-0 text-warn" />;

interface WarningConfirmDialogProps {
  title: string;
  body: string;
  cancelLabel: string;
  confirmLabel: string;
  onConfirm: () => void;
  onCancel: () => void;
  /** Where closing the dialog isn't the same as its first button. */
  onClose?: () => void;
}

/** Says what is lost by going on; the way back is the one that stands out. */
export function WarningConfirmDialog(props: WarningConfirmDialogProps) {
  return (
    <Dialog
      open
      width="card"
      icon={<WarningSign />}
      title={props.title}
      description={props.body}
      onClose={props.onClose ?? props.onCancel}
    >
      <div className="grid grid-cols-2 gap-2 pt-2">
        <Button look="primary" size="large" onClick={props.onCancel}>
          {props.cancelLabel}
        </Button>
        <Button look="quiet" size="large" onClick={props.onConfirm}>
          {props.confirmLabel}
        </Button>
      </div>
    </Dialog>
  );
}

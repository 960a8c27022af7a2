import { Button } from './Button.tsx';
import { Dialog } from './Dialog.tsx';

interface ConfirmDialogProps {
  title: string;
  question: string;
  confirmLabel: string;
  onConfirm: () => void;
  /** Called after a confirmation too. */
  onClose: () => void;
}

/** Asks before something is done that can't be taken back. */
export function ConfirmDialog({ title, question, confirmLabel, onConfirm, onClose }: ConfirmDialogProps) {
  const confirm = () => {
    onClose();
    onConfirm();
  };
  return (
    <Dialog open width="narrow" title={title} description={question} onClose={onClose}>
      <div className="flex justify-end gap-2 pt-2">
        <Button onClick={onClose}>Cancel</Button>
        <Button look="danger" onClick={confirm}>
          {confirmLabel}
        </Button>
      </div>
    </Dialog>
  );
}

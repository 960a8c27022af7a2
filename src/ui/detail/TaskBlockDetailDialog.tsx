import { Dialog } from '../kit/index.ts';
import type { TimelineBlock } from '../timeline/index.ts';
import { TaskBlockDetail, type TaskBlockDetailProps } from './TaskBlockDetail.tsx';

interface Props extends Omit<TaskBlockDetailProps, 'block' | 'onRequestClose'> {
  block: TimelineBlock | null;
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

export function TaskBlockDetailDialog({ block, open, onOpenChange, ...rest }: Props) {
  const close = () => onOpenChange(false);
  return (
    <Dialog open={open} onClose={close} title="Task details" hideTitle width="roomy">
      {block && <TaskBlockDetail block={block} onRequestClose={close} {...rest} />}
    </Dialog>
  );
}

import { SlidersHorizontal } from 'lucide-react';
import { Dialog, Notice } from '../kit/index.ts';

interface SettingsModalProps {
  isOpen: boolean;
  onClose: () => void;
  initialTab?: string;
}

export function SettingsModal({ isOpen, onClose }: SettingsModalProps) {
  return (
    <Dialog open={isOpen} onClose={onClose} title="Settings">
      <Notice icon={<SlidersHorizontal />} title="Settings aren't here yet">
        Workmosaic runs with its defaults. Your account and theme keep what they were set to.
      </Notice>
    </Dialog>
  );
}

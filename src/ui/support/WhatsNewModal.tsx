import { Sparkles } from 'lucide-react';
import { Button, Dialog, Notice } from '../kit/index.ts';

export function WhatsNewModal({ version, onClose }: { version: string; onClose: () => void }) {
  return (
    <Dialog open onClose={onClose} title="What's new" footer={<Button onClick={onClose}>Close</Button>}>
      <Notice icon={<Sparkles />} title={`Version ${version}`}>
        This version has no notes.
      </Notice>
    </Dialog>
  );
}

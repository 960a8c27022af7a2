import { useOnDemand } from '../useOnDemand.ts';

export interface SettingsModalProps {
  isOpen: boolean;
  onClose: () => void;
  initialTab?: string;
  /** The setting at whose switch the dialog begins. */
  switchFor?: string;
}

const loadDialog = () => import('./SettingsDialog.tsx');

/** The dialog's place in the frame: its code is loaded with the first opening, and it stays from then on. */
export function SettingsModal(props: SettingsModalProps) {
  const loaded = useOnDemand(loadDialog, props.isOpen);
  return loaded ? <loaded.SettingsDialog {...props} /> : null;
}

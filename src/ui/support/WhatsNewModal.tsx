import { useOnDemand } from '../useOnDemand.ts';

export interface WhatsNewModalProps {
  version: string;
  onClose: () => void;
}

const loadDialog = () => import('./WhatsNewDialog.tsx');

/** The release notes show once for each release, so only then are they loaded. */
export function WhatsNewModal(props: WhatsNewModalProps) {
  const loaded = useOnDemand(loadDialog);
  return loaded ? <loaded.WhatsNewDialog {...props} /> : null;
}

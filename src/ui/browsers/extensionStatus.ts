/** How a browser's extension stands. */
export type ExtensionStatus = 'connected' | 'partial' | 'warning';

/** Explanations of the states that the person can mend. */
export const EXTENSION_STATUS_LEGEND = [
  {
    variant: 'partial',
    label: 'Partial',
    desc: 'Some profiles are missing the extension, or Safari permissions need updating.',
  },
  {
    variant: 'warning',
    label: 'Not connected',
    desc: 'The extension isn’t reachable. Install or enable it, then open the browser.',
  },
] as const satisfies readonly { variant: ExtensionStatus; [field: string]: string }[];

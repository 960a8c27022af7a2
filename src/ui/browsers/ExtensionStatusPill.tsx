import { StatusPill, type Tone } from '../kit/index.ts';
import type { ExtensionStatus } from './extensionStatus.ts';

const tones: Record<ExtensionStatus, Tone> = { connected: 'good', partial: 'warn', warning: 'bad' };

/** The state of a browser's extension. A variant that isn't known is a warning. */
export function ExtensionStatusPill(props: { variant: ExtensionStatus | (string & {}); label: string }) {
  return (
    <StatusPill tone={tones[props.variant as ExtensionStatus] ?? tones.warning}>{props.label}</StatusPill>
  );
}

import { cx } from '../kit/index.ts';
import type { ExtensionStatus } from './extensionStatus.ts';

const looks: Record<ExtensionStatus, string> = {
  connected: 'text-good',
  partial: 'text-warn',
  warning: 'text-bad',
};

/** The state of a browser's extension. A variant that isn't known is a warning. */
export function ExtensionStatusPill({
  variant,
  label,
}: {
  variant: ExtensionStatus | (string & {});
  label: string;
}) {
  return (
    <span
      className={cx(
        'inline-flex shrink-0 items-center gap-1.5 rounded-full border border-line px-2 py-0.5 font-medium text-12',
        looks[variant as ExtensionStatus] ?? looks.warning,
      )}
    >
      <span aria-hidden className="size-1.5 rounded-full bg-current" />
      {label}
    </span>
  );
}

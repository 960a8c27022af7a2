import type { ReactNode } from 'react';
import { FailedRead, Placeholder, Row } from '../kit/index.ts';
import { useSettingsState } from '../state/index.ts';

/**
 * Rows that show and change the stored settings, with a label for while there is nothing to show. Before the settings
 * are read, the defaults would pass for the person's own choices, and a changed list would be saved over the stored one.
 */
export function SettingsRead({ label, children }: { label: string; children: ReactNode }) {
  const { isLoading, isUnread, loadSettings } = useSettingsState();
  if (isUnread) return <Row label={label} control={<FailedRead onRetry={loadSettings} />} />;
  return isLoading ? <Row label={label} control={<Placeholder className="h-6 w-10" />} /> : children;
}

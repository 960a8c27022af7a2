import type { ReactNode } from 'react';
import { FailedRead, Placeholder, Row } from '../kit/index.ts';
import { useSettingsState } from '../state/index.ts';

/**
 * Rows that show and change the stored settings, named by the label while these can't be shown. Before those are read, the defaults would pass for the person's own
 * choices, and a change of a list would be saved over what is stored.
 */
export function SettingsRead({ label, children }: { label: string; children: ReactNode }) {
  const { isLoading, isUnread, loadSettings } = useSettingsState();
  if (isUnread) return <Row label={label} control={<FailedRead onRetry={loadSettings} />} />;
  return isLoading ? <Row label={label} control={<Placeholder className="h-6 w-10" />} /> : children;
}

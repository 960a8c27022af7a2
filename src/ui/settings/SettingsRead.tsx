import type { ReactNode } from 'react';
import { FailedRead, Placeholder, Row } from '../kit/index.ts';
import { useSettingsState } from '../state/index.ts';

/**
 * Rows that show and change the stored settings. Before those are read, the defaults would pass for the person's own
 * choices, and a change of a list would be saved over what is stored.
 */
export function SettingsRead({ children }: { children: ReactNode }) {
  const { isLoading, isUnread, loadSettings } = useSettingsState();
  if (isUnread) return <Row label={<FailedRead onRetry={loadSettings} />} />;
  return isLoading ? <Row label={<Placeholder className="h-8" />} /> : children;
}

import { useDeferredValue, useState } from 'react';
import { useLocation } from 'react-router-dom';
import { BLOCKS_TABS, type BlocksTab } from '../blocking/index.ts';
import { Card, cx, FailedRead, PageHeader, Tabs } from '../kit/index.ts';
import { LockdownChallengeDialog, useLockdownGuard } from '../lockdown/index.ts';
import { useSettingsState } from '../state/index.ts';
import { AllowedTab } from './AllowedTab.tsx';
import { BlockedTab } from './BlockedTab.tsx';
import { BlockSettings } from './BlockSettings.tsx';
import { BlockStatisticsTab } from './BlockStatisticsTab.tsx';

const TAB_OPTIONS = BLOCKS_TABS.map(({ id, label }) => ({ value: id, label }));

/** Whoever sends the person here may name a tab, also while the page is open. */
function useTab() {
  const { key, state } = useLocation();
  const [chosen, setChosen] = useState<{ key: string; tab: BlocksTab }>();
  const named = BLOCKS_TABS.find(({ id }) => id === state?.tab)?.id ?? 'blocked';
  return [chosen?.key === key ? chosen.tab : named, (tab: BlocksTab) => setChosen({ key, tab })] as const;
}

export function BlocksPage() {
  const [tab, setTab] = useTab();
  // The tab is marked at once, and its content follows.
  const shownTab = useDeferredValue(tab);
  const { guardAction, isLockdownActive, challengeProps } = useLockdownGuard();
  const { isUnread, loadSettings } = useSettingsState();

  const content = {
    blocked: <BlockedTab guardAction={guardAction} />,
    allowed: <AllowedTab guardAction={guardAction} />,
    settings: <BlockSettings guardAction={guardAction} isLockdownActive={isLockdownActive} />,
    statistics: <BlockStatisticsTab />,
  }[shownTab];

  return (
    <div className="page-frame max-w-300">
      <PageHeader
        title="Blocks"
        detail="What Workmosaic blocks, what it lets through, and how it enforces rules."
      />
      <div>
        <Tabs label="Blocks tabs" value={tab} options={TAB_OPTIONS} onChange={setTab} />
      </div>
      <div
        role="tabpanel"
        aria-label={BLOCKS_TABS.find(({ id }) => id === shownTab)?.label}
        // In a wider row, a name and the button that removes it are hard to see as one.
        className={cx('flex flex-col gap-4', shownTab !== 'statistics' && 'max-w-188')}
      >
        {/* The defaults would pass for the person's own lists, and a change would be saved over those. */}
        {isUnread ? (
          <Card>
            <FailedRead onRetry={loadSettings} />
          </Card>
        ) : (
          content
        )}
      </div>
      <LockdownChallengeDialog {...challengeProps} />
    </div>
  );
}

import { type ReactNode, useEffect, useId, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import { Dialog } from '../kit/index.ts';
import { LockdownChallengeDialog, useLockdownGuard } from '../lockdown/index.ts';
import { SETTINGS_TABS } from '../settings/index.ts';
import { TeamTab } from '../teamTab/index.ts';
import { useMinuteClock } from '../useMinuteClock.ts';
import { useRequest } from '../useRequest.ts';
import { AccountTab } from './AccountTab.tsx';
import { DeveloperTab } from './DeveloperTab.tsx';
import { ExtensionsTab } from './ExtensionsTab.tsx';
import { GeneralTab } from './GeneralTab.tsx';
import { IntegrationsTab } from './IntegrationsTab.tsx';
import { PersonalizationTab } from './PersonalizationTab.tsx';
import type { SettingsModalProps } from './SettingsModal.tsx';
import { DEVELOPER_TAB, SettingsRail } from './SettingsRail.tsx';
import { SystemTab } from './SystemTab.tsx';

/** The program's version, asked for at every opening until it is known. */
function useVersion(isOpen: boolean): string {
  const [version, setVersion] = useState('');
  useEffect(() => {
    if (!isOpen || version) return;
    desktopApi()
      ?.updater.getCurrentVersion()
      .then((answer) => setVersion(answer || ''))
      .catch(() => undefined);
  }, [isOpen, version]);
  return version;
}

/** The tab that was asked for, until the person chooses another; each opening and each request begins anew. */
function useSelectedTab(isOpen: boolean, initialTab = 'general') {
  const request = isOpen ? initialTab : null;
  const [choice, setChoice] = useState({ request, tab: initialTab });
  if (choice.request !== request) setChoice({ request, tab: initialTab });
  return [choice.tab, (tab: string) => setChoice({ request, tab })] as const;
}

/** Escape in the challenge means that the person has thought better of it: the settings close too. */
function useEscapeThroughChallenge(isChallenged: boolean, onClose: () => void): void {
  useEffect(() => {
    if (!isChallenged) return;
    const onKey = (event: KeyboardEvent) => event.key === 'Escape' && setTimeout(onClose);
    window.addEventListener('keydown', onKey, true);
    return () => window.removeEventListener('keydown', onKey, true);
  }, [isChallenged, onClose]);
}

export function SettingsDialog({ isOpen, onClose, initialTab, switchFor }: SettingsModalProps) {
  const [selected, select] = useSelectedTab(isOpen, initialTab);
  const version = useVersion(isOpen);
  const { answer: isDeveloper } = useRequest('developer', () => desktopApi()?.dev.isAvailable());
  const { guardAction, challengeProps } = useLockdownGuard();
  useEscapeThroughChallenge(challengeProps.open, onClose);
  const paneId = useId();
  // The tabs tell how long ago something was.
  useMinuteClock();

  const tabs = isDeveloper ? [...SETTINGS_TABS, DEVELOPER_TAB] : SETTINGS_TABS;
  const shown = tabs.find(({ id }) => id === selected);
  const panels: Partial<Record<(typeof tabs)[number]['id'], ReactNode>> = {
    general: <GeneralTab version={version} guardAction={guardAction} />,
    system: <SystemTab switchFor={switchFor} />,
    extensions: <ExtensionsTab />,
    integrations: <IntegrationsTab />,
    personalization: <PersonalizationTab />,
    account: <AccountTab onLeave={onClose} />,
    team: <TeamTab onClose={onClose} />,
    developer: <DeveloperTab />,
  };

  return (
    <Dialog open={isOpen} onClose={onClose} title="Settings" closeLabel="Close settings" width="wide" bare>
      <div className="flex h-170 min-h-0 overflow-hidden rounded-dialog">
        <SettingsRail tabs={tabs} selected={selected} onSelect={select} paneId={paneId} version={version} />
        {/* The pane begins under the close button, so that nothing scrolls behind it. */}
        <div className="flex min-w-0 flex-1 flex-col bg-ground pt-12">
          <section
            key={selected}
            id={paneId}
            aria-label={shown?.label}
            // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard has to reach what scrolls
            tabIndex={0}
            className="min-h-0 flex-1 overflow-y-auto pr-5.5 pb-8 pl-8 -outline-offset-2 [scrollbar-gutter:stable]"
          >
            {shown && panels[shown.id]}
          </section>
        </div>
      </div>
      <LockdownChallengeDialog {...challengeProps} />
    </Dialog>
  );
}

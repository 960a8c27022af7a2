import { gapMinutes } from '@workmosaic/shared';
import { BriefcaseBusiness, Mail, PersonStanding, Power, ScanText, Sparkles } from 'lucide-react';
import type { ReactNode } from 'react';
import { BrowserIcon } from '../browsers/index.ts';
import { LOGIN_ITEMS_LABEL } from '../product/index.ts';
import { appDisplayName } from '../surfaces/index.ts';
import { gapEvent, installAction } from './browserGaps.ts';
import { DAILY_EMAIL_TEXT } from './dailyEmail.ts';
import type { SetupNudges } from './useSetupNudges.ts';

export interface SetupRow {
  key: string;
  icon: ReactNode;
  label: string;
  /** Text and action show only while the row isn't healthy. */
  text: string;
  action: { label: string; run(): unknown } | null;
  healthy: boolean;
  /** Analytics' properties of the row, beyond its key. */
  event?: { item: string };
}

export interface RowActions {
  openLoginItems(): unknown;
  showSafariGuide(): void;
  addContext(): void;
  openSystemTab(): void;
  turnOnDailyEmail(): unknown;
  connectDesktopClient(): unknown;
  showMcpSnippet(): unknown;
}

/** In the card's order. A row whose signal is unknown is left out: fewer rows rather than wrong ones. */
export function setupRows(nudges: SetupNudges, actions: RowActions): SetupRow[] {
  const { axGranted, agentStatus, workContext, timelineDataDays, ocrBlindSpot, mcpStatus, signedIn } = nudges;
  const rows: (SetupRow | false | null)[] = [
    axGranted !== null && {
      key: 'accessibility',
      icon: <PersonStanding />,
      label: 'Accessibility',
      text: 'Needed to read window titles and text.',
      action: { label: 'Grant', run: nudges.requestAccessibility },
      healthy: axGranted,
    },
    (agentStatus === 'enabled' || agentStatus === 'requires-approval') && {
      key: 'background_agent',
      icon: <Power />,
      label: 'Background recording',
      text: `Re-enable Workmosaic in ${LOGIN_ITEMS_LABEL} so recording survives login.`,
      action: { label: `Open ${LOGIN_ITEMS_LABEL}`, run: actions.openLoginItems },
      healthy: agentStatus === 'enabled',
    },
    ...(nudges.browserGapItems ?? []).map((gap) => ({
      key: gap.key,
      icon: <BrowserIcon src={gap.iconSrc} />,
      label: `${gap.displayName} extension`,
      text: `${gapMinutes(gap.gapSec)} minutes of browsing today weren't recorded.`,
      action: installAction(gap, actions.showSafariGuide),
      healthy: false,
      event: gapEvent(gap),
    })),
    signedIn &&
      workContext !== null &&
      (workContext !== '' || timelineDataDays >= nudges.workContextMinDataDays) && {
        key: 'work_context',
        icon: <BriefcaseBusiness />,
        label: 'Work context',
        text: 'Improves task accuracy by 150%.',
        action: { label: 'Add context', run: actions.addContext },
        healthy: workContext !== '',
      },
    ocrBlindSpot &&
      ocrBlindSpot.avgMinutesPerDay >= ocrBlindSpot.minMinutesPerDay && {
        key: 'ocr_blind_spot',
        icon: <ScanText />,
        label: 'Window snapshots',
        text: `You spent ${ocrBlindSpot.weeklyHours} hrs in ${ocrBlindSpot.topApps.map(appDisplayName).join(' + ') || 'these apps'} this week. Let Workmosaic see their content for more accurate task labels.`,
        action: { label: 'Turn on', run: actions.openSystemTab },
        healthy: nudges.screenTextOn,
      },
    signedIn && {
      key: 'daily_email',
      icon: <Mail />,
      label: 'Daily recap email',
      text: DAILY_EMAIL_TEXT,
      action: { label: 'Turn on', run: actions.turnOnDailyEmail },
      healthy: nudges.dailyEmailOn,
    },
    mcpStatus &&
      timelineDataDays >= 1 && {
        key: 'mcp_connect',
        icon: <Sparkles />,
        label: 'Connect your AI',
        text: 'Let Claude answer questions about your time.',
        action: mcpStatus.claudeDesktopInstalled
          ? {
              label: mcpStatus.connected === 'stale' ? 'Reconnect' : 'Connect',
              run: actions.connectDesktopClient,
            }
          : { label: 'Set up', run: actions.showMcpSnippet },
        healthy: mcpStatus.connected === 'yes',
      },
  ];
  return rows.filter((row): row is SetupRow => Boolean(row));
}

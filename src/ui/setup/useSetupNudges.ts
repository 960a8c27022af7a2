import { WORK_CONTEXT_MIN_DATA_DAYS } from '@workmosaic/shared';
import { useEffect, useMemo } from 'react';
import type { ExtensionConnection, ExtensionsStatus } from '../../bridge/channels/extensions.ts';
import type { SetupNudgeState } from '../../bridge/channels/support.ts';
import { browserNameMatches } from '../browsers/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { useGrant } from '../permissions/index.ts';
import { IS_MAC } from '../product/index.ts';
import { useAuthState, useSettingsState } from '../state/index.ts';
import { describeGap, useExtensionCatalogue } from './browserGaps.ts';
import { useSignal } from './useSignal.ts';

const NO_STATE: SetupNudgeState = {};

export type SetupNudges = ReturnType<typeof useSetupNudges>;

function useConnectedExtensions() {
  const connected = useSignal('extensions', () => desktopApi()?.extensions.getConnected());
  const { set } = connected;
  useEffect(
    () =>
      desktopApi()?.extensions.onStatusChanged((payload) => {
        const status = payload as ExtensionConnection[] | ExtensionsStatus | undefined;
        set(Array.isArray(status) ? status : (status?.connected ?? []));
      }),
    [set],
  );
  return connected;
}

/** What is set up and what isn't. A signal is null until it is known, so that nothing is asked for by mistake. */
export function useSetupNudges() {
  const { user } = useAuthState();
  const { settings, isLoading, isUnread } = useSettingsState();
  const account = user?.id ?? 'nobody';
  const api = desktopApi();
  const accessibility = useGrant('accessibility', '[SetupCard]');
  const agent = useSignal('agent', () => api?.agent.getStatus().catch(() => 'unsupported' as const));
  const signals = useSignal(`signals of ${account}`, () => api?.setupNudges.getState());
  const context = useSignal(`context of ${account}`, () => api?.taskContext.get());
  const mcp = useSignal('mcp', () => api?.mcp.getStatus());
  const connected = useConnectedExtensions();
  const catalogue = useExtensionCatalogue();

  const browserGapItems = useMemo(() => {
    if (!signals.value || !connected.value || !catalogue) return null;
    const { browserGaps, browserGapToastMinSec } = signals.value;
    const extensions = connected.value;
    return browserGaps
      .filter(({ gapSec }) => gapSec >= browserGapToastMinSec)
      .filter((gap) => !extensions.some(({ browser }) => browserNameMatches(browser, gap.browser)))
      .map((gap) => describeGap(gap, catalogue));
  }, [signals.value, connected.value, catalogue]);

  const signalList = [agent, signals, context, mcp, connected];
  return {
    /** Whether every signal was answered, or failed. The catalogue of extensions may come from the network, much later. */
    isKnown: !signalList.some(({ loading }) => loading) && (!IS_MAC || accessibility.granted !== null),
    /** Without the settings, hidden rows and earlier toasts are unknown. */
    isReady: !isLoading && !isUnread,
    axApplicable: IS_MAC,
    axGranted: accessibility.granted,
    requestAccessibility: accessibility.request,
    agentStatus: agent.value,
    browserGapItems,
    workContext: context.value && (context.value.context ?? ''),
    timelineDataDays: signals.value?.timelineDataDays ?? 0,
    workContextMinDataDays: signals.value?.workContextMinDataDays ?? WORK_CONTEXT_MIN_DATA_DAYS,
    onboardingCompletedAt: signals.value?.onboardingCompletedAt ?? null,
    ocrBlindSpot: signals.value?.ocrBlindSpot ?? null,
    screenTextOn: settings.read_screen_text === true,
    mcpStatus: mcp.value?.success ? mcp.value : null,
    signedIn: Boolean(user),
    dailyEmailOn: settings.daily_email_enabled === true,
    nudgeState: (settings.setup_nudge_state as SetupNudgeState | null) ?? NO_STATE,
    refresh(): void {
      for (const signal of signalList) void signal.refresh();
    },
  };
}

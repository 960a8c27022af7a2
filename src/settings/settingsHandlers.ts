import type { Settings } from '@workmosaic/shared';
import { z } from 'zod';
import type { AppCandidate, SettingsChannels } from '../bridge/channels/settings.ts';
import { type Handlers, registerHandlers } from '../bridge/handlers.ts';
import type { ExtensionServer, PushTarget } from '../commands/index.ts';
import type { AppHost, ChannelRegistry } from '../platform/platform.ts';
import { commonAppName, isBrowserApp, isSameApp, onePerApplication } from '../sensing/index.ts';
import type { Slots } from '../utils/slots.ts';
import type { DesktopSettingsManager } from './desktopSettingsManager.ts';
import { malformedSetting } from './settingsFromOutside.ts';
import { markOnboardingCompleted, resetOnboarding, shouldShowWhatsNew } from './shownOnce.ts';

export interface SettingsHandlerDeps {
  services: Slots<{
    settingsManager: DesktopSettingsManager;
    localServer: ExtensionServer;
    extensionManager: { startEnforcement(settingsManager: DesktopSettingsManager): void };
    installedApps: { getInstalledApplications(): Promise<AppCandidate[]> };
    /** Knows the names that the focus sensor has reported so far. */
    appIcons: { recordedNames(): string[] };
    telemetry: { noteOnboardingCompleted(): void };
  }>;
  getMainWindow(): PushTarget | null;
  app: Pick<AppHost, 'version' | 'relaunch' | 'exit'>;
  /** The release whose notes this build carries. */
  notesVersion: string;
}

const Changes = z.record(z.string(), z.unknown()).superRefine((changes, context) => {
  const key = malformedSetting(changes);
  if (key !== null) context.addIssue({ code: 'custom', path: [key], message: 'not a value of this setting' });
});

const Schedule = z.object({ startTime: z.number(), endTime: z.number(), days: z.array(z.string()) });

export function registerSettingsHandlers(registry: ChannelRegistry, deps: SettingsHandlerDeps) {
  const handlers: Handlers<keyof SettingsChannels, unknown> = {
    ...scheduleAndObjectHandlers(deps),
    ...listReaders(deps),
    ...listEditors(deps),
    ...onboardingHandlers(deps),
    ...appHandlers(deps),
  };
  return registerHandlers(registry, handlers);
}

/** Adding and removing differ only in the manager's method and the list's key. */
function listEditors(deps: SettingsHandlerDeps) {
  const editor = <Answer, Absent>(
    key: keyof Settings,
    absent: Absent,
    edit: (manager: DesktopSettingsManager, item: string) => Promise<Answer>,
  ) => ({
    args: [z.string()] as [z.ZodString],
    handle: async (_sender: unknown, item: string) => {
      const manager = deps.services.settingsManager;
      if (!manager) {
        console.warn('[IPC] SettingsManager not initialized');
        return absent;
      }
      const answer = await edit(manager, item);
      if (answer) tellWhatHolds(deps, { [key]: manager.settings[key] });
      return answer;
    },
  });
  return {
    'settings:addToNoScanList': editor('no_scan_list', false, (manager, item) =>
      manager.lists.addToNoScanList(item),
    ),
    'settings:removeFromNoScanList': editor('no_scan_list', false, (manager, item) =>
      manager.lists.removeFromNoScanList(item),
    ),
    'settings:addToSubjectiveBlockList': editor('subjective_block_list', false, (manager, item) =>
      manager.lists.addToSubjectiveBlockList(item),
    ),
    'settings:removeFromSubjectiveBlockList': editor('subjective_block_list', false, (manager, item) =>
      manager.lists.removeFromSubjectiveBlockList(item),
    ),
    'settings:addToStaticBlockList': editor('static_block_list', [], (manager, item) =>
      manager.lists.addToStaticBlockList(item),
    ),
    'settings:removeFromStaticBlockList': editor('static_block_list', [], (manager, item) =>
      manager.lists.removeFromStaticBlockList(item),
    ),
    'settings:addToWebsiteAllowlist': editor('website_allowlist', [], (manager, item) =>
      manager.lists.addToWebsiteAllowlist(item),
    ),
    'settings:removeFromWebsiteAllowlist': editor('website_allowlist', [], (manager, item) =>
      manager.lists.removeFromWebsiteAllowlist(item),
    ),
  } satisfies Partial<Handlers<keyof SettingsChannels, unknown>>;
}

function scheduleAndObjectHandlers(deps: SettingsHandlerDeps) {
  const { services } = deps;
  return {
    'settings:get': () => services.settingsManager?.getSettings() ?? null,
    'settings:isTransitionPending': () =>
      services.settingsManager?.getCommandRouter().isTransitionPending ?? false,
    'settings:getActiveStatus': () => services.settingsManager?.isActive() ?? false,

    'settings:update': {
      args: [Changes],
      handle: async (_sender, updates) => {
        const manager = services.settingsManager;
        if (!manager) return null;
        await manager._dispatchSettingsUpdate(updates as Partial<Settings>);
        if (
          'extension_enforcement_enabled' in updates ||
          'extension_enforcement_cooldown_minutes' in updates
        ) {
          services.extensionManager?.startEnforcement(manager);
        }
        return manager.getSettings();
      },
    },

    'settings:setSchedule': {
      args: [Schedule.nullable().default(null)],
      handle: async (_sender, schedule) => {
        const manager = services.settingsManager;
        if (!manager) return null;
        await manager._dispatchSettingsUpdate({ schedule });
        tellWhatHolds(deps, { schedule: manager.settings.schedule });
        return schedule;
      },
    },

    'settings:toggleSchedule': async () => {
      const manager = services.settingsManager;
      if (!manager) return false;
      const schedule_enabled = !manager.settings.schedule_enabled;
      await manager._dispatchSettingsUpdate({ schedule_enabled });
      tellWhatHolds(deps);
      return schedule_enabled;
    },
  } satisfies Partial<Handlers<keyof SettingsChannels, unknown>>;
}

function listReaders(deps: SettingsHandlerDeps) {
  const { services } = deps;
  return {
    'settings:getNoScanList': () => services.settingsManager?.lists.getNoScanList() ?? [],
    'settings:getSubjectiveBlockList': () => services.settingsManager?.getSubjectiveBlockList() ?? [],
    'settings:getStaticBlockList': () => services.settingsManager?.getStaticBlockList() ?? [],
    'settings:getWebsiteAllowlist': () => services.settingsManager?.lists.getWebsiteAllowlist() ?? [],
    'settings:isAppBlocked': {
      args: [z.string().catch('')],
      handle: (_sender, appName) => services.settingsManager?.lists.isAppBlocked(appName) ?? false,
    },

    'settings:restoreNoScanDefaults': () => {
      const manager = services.settingsManager;
      if (!manager?.lists.restoreNoScanDefaults()) return false;
      tellWhatHolds(deps, { no_scan_list: manager.lists.getNoScanList() });
      return true;
    },
  } satisfies Partial<Handlers<keyof SettingsChannels, unknown>>;
}

function onboardingHandlers(deps: SettingsHandlerDeps) {
  const { services, app, notesVersion } = deps;
  return {
    'whatsNew:shouldShow': () => {
      const manager = services.settingsManager;
      return { show: manager ? shouldShowWhatsNew(manager, notesVersion) : false, version: notesVersion };
    },
    'whatsNew:markSeen': () => {
      void services.settingsManager?.update({ whats_new_seen_version: app.version });
      return { success: true as const };
    },
    'productTour:shouldShow': () => services.settingsManager?.settings.product_tour_state === 'pending',
    'productTour:markSeen': () => {
      void services.settingsManager?.update({ product_tour_state: 'seen' });
      return { success: true as const };
    },
    'settings:isOnboardingCompleted': () => services.settingsManager?.settings.onboarding_completed ?? false,
    'settings:getOnboardingData': () => services.settingsManager?.settings.onboarding_data ?? null,

    'settings:markOnboardingCompleted': {
      args: [z.record(z.string(), z.unknown()).nullish()],
      handle: (_sender, onboarding_data = null) => {
        const manager = services.settingsManager;
        if (!manager) return;
        markOnboardingCompleted(manager, onboarding_data);
        services.telemetry?.noteOnboardingCompleted();
        deps.getMainWindow()?.push('settings-changed', { onboarding_completed: true, onboarding_data });
      },
    },

    'settings:resetOnboarding': async () => {
      const manager = services.settingsManager;
      if (!manager) return;
      await resetOnboarding(manager);
      app.relaunch();
      app.exit(0);
    },
  } satisfies Partial<Handlers<keyof SettingsChannels, unknown>>;
}

function appHandlers({ services }: SettingsHandlerDeps) {
  const installedApps = async (): Promise<AppCandidate[]> => {
    try {
      return (await services.installedApps?.getInstalledApplications()) ?? [];
    } catch (error) {
      console.error('[IPC] Error getting installed apps:', error);
      return [];
    }
  };
  return {
    'settings:getInstalledApps': installedApps,
    'settings:getExcludableApps': async () =>
      excludableApps(services.appIcons?.recordedNames() ?? [], await installedApps()),
  } satisfies Partial<Handlers<keyof SettingsChannels, unknown>>;
}

/**
 * What a person can exclude from tracking: the applications seen so far, then the other installed ones, each once and
 * by the name that people know. Browsers are left out: their pages are tracked by site.
 */
export function excludableApps(
  recorded: readonly string[],
  installed: readonly AppCandidate[],
): AppCandidate[] {
  const seen = onePerApplication(recorded.filter((name) => !isBrowserApp(name)));
  const isSeen = (installedName: string) => seen.some((name) => isSameApp(name, installedName));
  return [
    ...seen
      .map((name) => commonAppName(name, installed))
      .sort((a, b) => a.localeCompare(b))
      .map((name) => ({ name, isSuggested: true })),
    ...installed
      .filter(({ name }) => !isBrowserApp(name) && !isSeen(name))
      .map(({ name }) => ({ name, isSuggested: false })),
  ];
}

/**
 * Also after a change that the router has told: an account switch drops changes, which a page may show already, and
 * `no_scan_list` changes past the router. Without settings the page reads all of them again.
 */
function tellWhatHolds({ services, getMainWindow }: SettingsHandlerDeps, settings?: Partial<Settings>): void {
  const server = services.localServer;
  if (server && server.connectedClients.size > 0) server.broadcastSettingsChange();
  getMainWindow()?.push('settings-changed', settings);
}

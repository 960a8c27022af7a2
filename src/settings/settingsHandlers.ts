import type { Settings } from '@workmosaic/shared';
import type { AppCandidate, SettingsChannels } from '../bridge/channels/settings.ts';
import { type Handlers, registerHandlers } from '../bridge/channels.ts';
import type { ExtensionServer, PushTarget } from '../commands/index.ts';
import type { AppHost, ChannelRegistry } from '../platform/platform.ts';
import { isBrowserApp } from '../sensing/index.ts';
import type { DesktopSettingsManager } from './desktopSettingsManager.ts';

type Maybe<Service> = Service | null | undefined;

/** Each getter is asked at the moment of a request and answers nothing while its service is absent. */
export interface SettingsHandlerDeps {
  getSettingsManager(): Maybe<DesktopSettingsManager>;
  getLocalServer(): Maybe<ExtensionServer>;
  getMainWindow(): Maybe<PushTarget>;
  getExtensionManager(): Maybe<{ startEnforcement(settingsManager: DesktopSettingsManager): void }>;
  getInstalledApplications(): AppCandidate[] | Promise<AppCandidate[]>;
  /** The names that the focus sensor has reported so far. */
  getRecordedAppNames(): string[];
  noteOnboardingCompleted(): void;
  app: Pick<AppHost, 'version' | 'relaunch' | 'exit'>;
  /** The release whose notes this build carries. */
  notesVersion: string;
}

/** The list editors' channels: add and remove, which differ only in the manager's methods and the list's key. */
const LIST_PAIRS = [
  { add: 'addToNoScanList', remove: 'removeFromNoScanList', key: 'no_scan_list', absent: false },
  {
    add: 'addToSubjectiveBlockList',
    remove: 'removeFromSubjectiveBlockList',
    key: 'subjective_block_list',
    absent: false,
  },
  { add: 'addToStaticBlockList', remove: 'removeFromStaticBlockList', key: 'static_block_list', absent: [] },
  {
    add: 'addToWebsiteAllowlist',
    remove: 'removeFromWebsiteAllowlist',
    key: 'website_allowlist',
    absent: [],
  },
] as const;

type ListMethod = (typeof LIST_PAIRS)[number]['add' | 'remove'];

export function registerSettingsHandlers(registry: ChannelRegistry, deps: SettingsHandlerDeps) {
  const listChannels = LIST_PAIRS.flatMap((pair) => registerListHandlers(registry, deps, pair));
  const handlers: Handlers<Exclude<keyof SettingsChannels, `settings:${ListMethod}`>, unknown> = {
    ...scheduleAndObjectHandlers(deps),
    ...listReaders(deps),
    ...onboardingHandlers(deps),
    ...appHandlers(deps),
  };
  return [...listChannels, ...registerHandlers(registry, handlers)];
}

function registerListHandlers(
  registry: ChannelRegistry,
  deps: SettingsHandlerDeps,
  { add, remove, key, absent }: (typeof LIST_PAIRS)[number],
): `settings:${ListMethod}`[] {
  for (const method of [add, remove]) {
    registry.handle(`settings:${method}`, async (_sender, item) => {
      const manager = deps.getSettingsManager();
      if (!manager) {
        console.warn('[IPC] SettingsManager not initialized');
        return absent;
      }
      const answer = await manager[method](item as string);
      if (answer) {
        tellExtensions(deps);
        pushToWindow(deps, { [key]: manager.getSettings()[key] });
      }
      return answer;
    });
  }
  return [`settings:${add}`, `settings:${remove}`];
}

function scheduleAndObjectHandlers(deps: SettingsHandlerDeps) {
  const { getSettingsManager } = deps;
  return {
    'settings:get': () => getSettingsManager()?.getSettings() ?? null,
    'settings:isTransitionPending': () =>
      getSettingsManager()?.getCommandRouter().isTransitionPending ?? false,
    'settings:getActiveStatus': () => getSettingsManager()?.isActive() ?? false,

    'settings:update': async (_sender, updates) => {
      const manager = getSettingsManager();
      if (!manager) return null;
      await manager._dispatchSettingsUpdate(updates as Partial<Settings>);
      if ('extension_enforcement_enabled' in updates || 'extension_enforcement_cooldown_minutes' in updates) {
        deps.getExtensionManager()?.startEnforcement(manager);
      }
      return manager.getSettings();
    },

    'settings:setSchedule': async (_sender, schedule) => {
      const manager = getSettingsManager();
      if (!manager) return null;
      const sent = await manager.setSchedule(schedule);
      tellExtensions(deps);
      pushToWindow(deps, { schedule: manager.getSettings().schedule });
      return sent;
    },

    'settings:toggleSchedule': async () => {
      const manager = getSettingsManager();
      if (!manager) return false;
      const enabled = await manager.toggleSchedule();
      tellExtensions(deps);
      pushToWindow(deps);
      return enabled;
    },
  } satisfies Partial<Handlers<keyof SettingsChannels, unknown>>;
}

function listReaders(deps: SettingsHandlerDeps) {
  const { getSettingsManager } = deps;
  return {
    'settings:getNoScanList': () => getSettingsManager()?.getNoScanList() ?? [],
    'settings:getSubjectiveBlockList': () => getSettingsManager()?.getSubjectiveBlockList() ?? [],
    'settings:getStaticBlockList': () => getSettingsManager()?.getStaticBlockList() ?? [],
    'settings:getWebsiteAllowlist': () => getSettingsManager()?.getWebsiteAllowlist() ?? [],

    'settings:restoreNoScanDefaults': () => {
      const manager = getSettingsManager();
      if (!manager?.restoreNoScanDefaults()) return false;
      tellExtensions(deps);
      pushToWindow(deps, { no_scan_list: manager.getNoScanList() });
      return true;
    },
  } satisfies Partial<Handlers<keyof SettingsChannels, unknown>>;
}

function onboardingHandlers(deps: SettingsHandlerDeps) {
  const { getSettingsManager, app, notesVersion } = deps;
  return {
    'whatsNew:shouldShow': () => ({
      show: getSettingsManager()?.shouldShowWhatsNew(notesVersion) ?? false,
      version: notesVersion,
    }),
    'whatsNew:markSeen': () => {
      getSettingsManager()?.markWhatsNewSeen(app.version);
      return { success: true as const };
    },
    'productTour:shouldShow': () => getSettingsManager()?.shouldShowProductTour() ?? false,
    'productTour:markSeen': () => {
      getSettingsManager()?.markProductTourSeen();
      return { success: true as const };
    },
    'settings:isOnboardingCompleted': () => getSettingsManager()?.isOnboardingCompleted() ?? false,
    'settings:getOnboardingData': () => getSettingsManager()?.getOnboardingData() ?? null,

    'settings:markOnboardingCompleted': (_sender, onboardingData) => {
      const manager = getSettingsManager();
      if (!manager) return;
      manager.markOnboardingCompleted(onboardingData);
      deps.noteOnboardingCompleted();
      pushToWindow(deps, { onboarding_completed: true, onboarding_data: manager.getOnboardingData() });
    },

    'settings:resetOnboarding': async () => {
      const manager = getSettingsManager();
      if (!manager) return;
      await manager.resetOnboarding();
      app.relaunch();
      app.exit(0);
    },
  } satisfies Partial<Handlers<keyof SettingsChannels, unknown>>;
}

function appHandlers(deps: SettingsHandlerDeps) {
  const installedApps = async (): Promise<AppCandidate[]> => {
    try {
      return await deps.getInstalledApplications();
    } catch (error) {
      console.error('[IPC] Error getting installed apps:', error);
      return [];
    }
  };
  return {
    'settings:getInstalledApps': installedApps,
    'settings:getExcludableApps': async () =>
      excludableApps(deps.getRecordedAppNames(), await installedApps()),
  } satisfies Partial<Handlers<keyof SettingsChannels, unknown>>;
}

/**
 * What a person can exclude from tracking: the applications seen so far, by the names that exclusion compares,
 * then the other installed ones. Browsers are left out: their pages are tracked by site.
 */
export function excludableApps(
  recorded: readonly string[],
  installed: readonly AppCandidate[],
): AppCandidate[] {
  const seen = new Map<string, string>();
  for (const name of recorded) {
    const key = name.toLowerCase();
    if (!isBrowserApp(name) && !seen.has(key)) seen.set(key, name);
  }
  return [
    ...[...seen.values()].sort((a, b) => a.localeCompare(b)).map((name) => ({ name, isSuggested: true })),
    ...installed
      .filter(({ name }) => !isBrowserApp(name) && !seen.has(name.toLowerCase()))
      .map(({ name }) => ({ name, isSuggested: false })),
  ];
}

function tellExtensions({ getLocalServer }: SettingsHandlerDeps): void {
  const server = getLocalServer();
  if (server && server.connectedClients.size > 0) server.broadcastSettingsChange();
}

/** Without changes the page reads all settings again. */
function pushToWindow({ getMainWindow }: SettingsHandlerDeps, changes?: Partial<Settings>): void {
  const window = getMainWindow();
  if (window && !window.isDestroyed()) window.push('settings-changed', changes);
}

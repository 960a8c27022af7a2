import { messageOf, ONE_MINUTE_MS } from '@workmosaic/shared';
import { z } from 'zod';
import type { BlockerClassification, RunningApplication } from '../bridge/channels/blocking.ts';
import { registerHandlers } from '../bridge/handlers.ts';
import type { DistractionClassifier } from '../classifier/index.ts';
import type { LocalServer } from '../localServer/index.ts';
import type { AppHost, AppWindow, ChannelRegistry, NoticeOptions } from '../platform/platform.ts';
import { type AppIcons, findRunningApp, type InstalledApps, type RunningApps } from '../sensing/index.ts';
import type { DesktopSettingsManager } from '../settings/index.ts';
import type { Slots } from '../utils/slots.ts';
import type { AnalyticsManager } from './analyticsManager.ts';
import type { AppKiller } from './appKiller.ts';
import { stillOpenNotice } from './enforcement.ts';

const DEFAULT_BREAK_MINUTES = 15;
const LONGEST_BREAK_MINUTES = 24 * 60;

interface Deps {
  app: Pick<AppHost, 'os'>;
  now(): number;
  services: Slots<{
    settingsManager: DesktopSettingsManager;
    classifier: DistractionClassifier;
    localServer: LocalServer;
    runningApps: RunningApps;
    installedApps: InstalledApps;
    appKiller: AppKiller;
    appIcons: Pick<AppIcons, 'openApp'>;
    analyticsManager: AnalyticsManager;
  }>;
  getMainWindow(): AppWindow | null;
  getBlockerWindow(): AppWindow | null;
  createBlockerWindow(classification: BlockerClassification): unknown;
  removeBlockerWindow(): void;
  navigateToSettings(source: string): void;
  onBreakEnded(durationMinutes: number | null): Promise<void>;
  notifications: { showCriticalOSNotification(notice: NoticeOptions): unknown };
}

/** What the blocker's page asks. */
export function registerBlockerHandlers(registry: ChannelRegistry, deps: Deps) {
  const application = {
    args: [z.number().nullable(), z.string().catch('')] as [z.ZodType<number | null>, z.ZodType<string>],
    refuse: () => false,
  };

  return registerHandlers(registry, {
    'blocker:show': {
      args: [z.looseObject({ appName: z.string(), reason: z.string().optional() })],
      refuse: () => undefined,
      handle: (_, classification) => void deps.createBlockerWindow(classification),
    },
    'blocker:close': () => {
      const wasOpen = deps.getBlockerWindow()?.isDestroyed() === false;
      deps.removeBlockerWindow();
      return wasOpen;
    },
    'blocker:getRunningApps': {
      args: [z.string().optional().catch(undefined)],
      handle: (_, triggeringAppName) => listRunningApps(deps, triggeringAppName),
    },
    'blocker:killApp': { ...application, handle: (_, pid, appName) => closeApplication(deps, pid, appName) },
    'blocker:forceKillApp': {
      ...application,
      handle: async (_, pid, appName) => (await deps.services.appKiller?.killAppForce(pid, appName)) ?? false,
    },
    'blocker:takeBreak': {
      args: [z.number().positive().max(LONGEST_BREAK_MINUTES).optional()],
      refuse: () => false,
      handle: (_, minutes) => takeBreak(deps, minutes),
    },
    'blocker:openSettings': () => {
      deps.removeBlockerWindow();
      deps.navigateToSettings('blocker');
      return true;
    },
    'blocker:allowAppTemporarily': {
      args: [z.string().min(1)],
      refuse: ({ message }) => ({ success: false, error: message }),
      handle: (_, appName) => allowOnce(deps, appName),
    },
  });
}

/** The system's list leaves out applications without a place in the Dock, which can be distractions all the same. */
async function listRunningApps(deps: Deps, triggeringAppName?: string): Promise<RunningApplication[]> {
  const { runningApps, analyticsManager } = deps.services;
  if (!runningApps) return [];
  const getDistractionCount = (appName: string) => analyticsManager?.getAppDistractionCount(appName) ?? 0;
  const listed = await runningApps.getRunningApplicationsWithStats({ getDistractionCount });
  if (!triggeringAppName) return listed;
  const triggering = findRunningApp(listed, triggeringAppName);
  if (triggering) return listed.map((app) => (app === triggering ? { ...app, isTriggering: true } : app));
  const pid = await runningApps.findPidByAppName(triggeringAppName);
  if (pid === null) return listed;
  const distractionCount = getDistractionCount(triggeringAppName);
  return [{ name: triggeringAppName, pid, distractionCount, isTriggering: true }, ...listed];
}

/** The blocker goes at once, and stays away for a while: it would hide a question about unsaved work. */
async function closeApplication(deps: Deps, pid: number | null, appName: string): Promise<boolean> {
  deps.services.classifier?.giveTimeToClose(appName);
  deps.removeBlockerWindow();
  const isAsked = (await deps.services.appKiller?.killAppGraceful(pid, appName)) ?? false;
  if (!isAsked) {
    const name = (await deps.services.installedApps?.commonNameOf(appName)) ?? appName;
    deps.notifications.showCriticalOSNotification(stillOpenNotice(name));
  }
  return isAsked;
}

async function takeBreak(deps: Deps, duration = DEFAULT_BREAK_MINUTES): Promise<boolean> {
  const { settingsManager } = deps.services;
  await settingsManager?.startBreak(duration);
  const extensions = deps.services.localServer;
  if (extensions?.connectedClients.size) extensions.broadcastSettingsChange();
  deps.removeBlockerWindow();

  const endTime = deps.now() + duration * ONE_MINUTE_MS;
  deps.getMainWindow()?.push('break-started', { duration, endTime });
  settingsManager?.breakEnd.schedule(endTime, deps.onBreakEnded);
  return true;
}

function allowOnce(deps: Deps, appName: string) {
  const { classifier } = deps.services;
  if (!classifier) return { success: false, error: 'Classifier not available' };
  try {
    classifier.allowAppJustThisOnce(appName);
    deps.removeBlockerWindow();
    // Elsewhere the focus returns by itself when a window goes.
    if (deps.app.os === 'darwin') void deps.services.appIcons?.openApp(appName);
    return { success: true };
  } catch (error) {
    return { success: false, error: messageOf(error) };
  }
}

import { registerAuthHandlers, registerSyncHandlers } from '../../auth/index.ts';
import type { RequestChannel } from '../../bridge/channels.ts';
import { registerCommandHandlers } from '../../commands/index.ts';
import { registerDiagnosticsHandlers, registerSupportHandlers } from '../../diagnostics/index.ts';
import { registerExtensionHandlers, registerOnboardingHandlers } from '../../localServer/index.ts';
import type { ChannelRegistry } from '../../platform/platform.ts';
import { registerTrackingHandlers } from '../../sensing/index.ts';
import { registerSettingsHandlers } from '../../settings/index.ts';
import {
  registerSpansHandlers,
  registerStatsHandlers,
  registerTaskContextHandlers,
} from '../../stats/index.ts';
import type { IpcDeps } from '../ipcDeps.ts';
import { registerAgentHandlers } from './agentHandlers.ts';
import { answerEmpty } from './emptyAnswers.ts';
import { registerMiscHandlers } from './miscHandlers.ts';
import { registerNotificationHandlers, registerPermissionsHandlers } from './notificationHandlers.ts';
import { registerPlatformHandlers } from './platformHandlers.ts';
import { registerThemeHandlers } from './themeHandlers.ts';
import { registerUpdaterHandlers } from './updaterHandlers.ts';

type Registrar = (registry: ChannelRegistry, ipcDeps: IpcDeps) => RequestChannel[];

/** One registrar for each domain; a feature puts its own in the place of its domain's empty answers. */
const registrars = [
  answerEmpty('session'),
  registerSettingsHandlers,
  answerEmpty('analytics'),
  answerEmpty('classifier'),
  answerEmpty('blocks'),
  registerPermissionsHandlers,
  answerEmpty('break'),
  registerAuthHandlers,
  registerSyncHandlers,
  registerUpdaterHandlers,
  registerNotificationHandlers,
  answerEmpty('blocker'),
  answerEmpty('setupWindow'),
  registerExtensionHandlers,
  registerTrackingHandlers,
  answerEmpty('ads'),
  registerSupportHandlers,
  answerEmpty('debug'),
  registerOnboardingHandlers,
  registerPlatformHandlers,
  registerMiscHandlers,
  registerCommandHandlers,
  registerStatsHandlers,
  registerSpansHandlers,
  registerTaskContextHandlers,
  answerEmpty('taskExport'),
  answerEmpty('dev'),
  answerEmpty('deltas'),
  registerThemeHandlers,
  registerDiagnosticsHandlers,
  registerAgentHandlers,
  answerEmpty('setupNudges'),
  answerEmpty('mcp'),
  answerEmpty('teams'),
  answerEmpty('workItems'),
  answerEmpty('profile'),
  answerEmpty('edits'),
  answerEmpty('done'),
] satisfies Registrar[];

type Answered = ReturnType<(typeof registrars)[number]>[number];
type None<Channel extends never> = Channel;
/** Where this does not compile, the message names the channel that has no handler. */
export type UnansweredChannel = None<Exclude<RequestChannel, Answered>>;

/** Registers every request channel, once, while the process loads: before any window or service exists. */
export function registerAllIpcHandlers(registry: ChannelRegistry, ipcDeps: IpcDeps): void {
  for (const register of registrars) register(registry, ipcDeps);
}

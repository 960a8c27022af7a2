import type { AuthChannels } from './channels/auth.ts';
import type { BlockingChannels } from './channels/blocking.ts';
import type { DeveloperChannels } from './channels/developer.ts';
import type { DiagnosticsChannels } from './channels/diagnostics.ts';
import type { ExtensionsChannels } from './channels/extensions.ts';
import type { FinishedDaysChannels } from './channels/finishedDays.ts';
import type { McpChannels } from './channels/mcp.ts';
import type { PlatformChannels } from './channels/platform.ts';
import type { SessionChannels } from './channels/session.ts';
import type { SettingsChannels } from './channels/settings.ts';
import type { SupportChannels } from './channels/support.ts';
import type { TeamsChannels } from './channels/teams.ts';
import type { TimelineChannels } from './channels/timeline.ts';
import type { WorkItemsChannels } from './channels/workItems.ts';

/**
 * Every request a page can make, as the function that answers it. Both ends are derived from this table: the
 * handlers that the background process registers and the members of `desktopAPI`.
 */
export interface RequestChannels
  extends SessionChannels,
    SettingsChannels,
    PlatformChannels,
    BlockingChannels,
    AuthChannels,
    TimelineChannels,
    ExtensionsChannels,
    FinishedDaysChannels,
    TeamsChannels,
    WorkItemsChannels,
    McpChannels,
    SupportChannels,
    DeveloperChannels,
    DiagnosticsChannels {}

export type RequestChannel = keyof RequestChannels;

export type ArgumentsOf<C extends RequestChannel> = Parameters<RequestChannels[C]>;
export type AnswerOf<C extends RequestChannel> = Awaited<ReturnType<RequestChannels[C]>>;

/** What a page gets when it asks: the answer, later. */
export type Call<C extends RequestChannel> = (...args: ArgumentsOf<C>) => Promise<AnswerOf<C>>;

/** Messages of the pages that nobody answers. */
export interface OneWayChannels {
  'theme:effectiveChanged': [isDark: boolean];
  'diagnostics:logError': [payload: { evt: string; props: Record<string, unknown> }];
}

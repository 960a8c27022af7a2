import type { AuthChannels } from './channels/auth.ts';
import type { BlockingChannels } from './channels/blocking.ts';
import type { DiagnosticsChannels } from './channels/diagnostics.ts';
import type { ExtensionsChannels } from './channels/extensions.ts';
import type { OutcomesChannels } from './channels/outcomes.ts';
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
    OutcomesChannels,
    TeamsChannels,
    WorkItemsChannels,
    SupportChannels,
    DiagnosticsChannels {}

export type RequestChannel = keyof RequestChannels;

/** What a page gets when it asks: the answer, later. */
export type Call<C extends RequestChannel> = (
  ...args: Parameters<RequestChannels[C]>
) => Promise<Awaited<ReturnType<RequestChannels[C]>>>;

/** Messages of the pages that nobody answers. */
export interface OneWayChannels {
  'theme:effectiveChanged': [isDark: boolean];
  'diagnostics:logError': [payload: { evt: string; props: Record<string, unknown> }];
}

/**
 * The handlers of some channels, complete or it does not compile. `Sender` is the window whose page asked;
 * what a page sends is checked by the handler, whatever its type says.
 */
export type Handlers<C extends RequestChannel, Sender> = {
  [N in C]: (
    sender: Sender,
    ...args: Parameters<RequestChannels[N]>
  ) => ReturnType<RequestChannels[N]> | Promise<Awaited<ReturnType<RequestChannels[N]>>>;
};

interface Registry<Sender> {
  handle(channel: string, handler: (sender: Sender, ...args: unknown[]) => unknown): void;
}

/** Registers the handlers of one domain and tells their channels, by which the compiler finds one that is left out. */
export function registerHandlers<C extends RequestChannel, Sender>(
  registry: Registry<Sender>,
  handlers: Handlers<C, Sender>,
): C[] {
  const channels = Object.keys(handlers) as C[];
  for (const channel of channels) {
    registry.handle(channel, handlers[channel] as (sender: Sender, ...args: unknown[]) => unknown);
  }
  return channels;
}

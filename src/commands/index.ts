/**
 * The command router, through which passes every write that memory, file, backend, windows and extensions must
 * all follow, and the day rollover. It reaches the settings through an interface, because they own the router.
 */

export type { ExtensionServer, PushTarget, SurroundingServices } from './collaborators.ts';
export { registerCommandHandlers } from './commandHandlers.ts';
export { type BackendWriteResult, CommandRouter, type RoutedSettings } from './commandRouter.ts';
export type { Command, CommandResult, DispatchContext, TaskTimelineSync } from './commands.ts';
export { checkAndRollover, DayRolloverScheduler } from './dayRollover.ts';
export { countDays, firstUncounted } from './spentDays.ts';

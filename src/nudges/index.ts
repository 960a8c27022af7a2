/**
 * What leads a person to the rest of the setup: the count of browsing that no extension recorded, with its notice,
 * and the prompt for members of a team. The rules for the setup card and the toasts lie with the pages.
 */

export { SetupNudges } from './setupNudges.ts';
export { registerSetupNudgesHandlers } from './setupNudgesHandlers.ts';
export { SetupWindowController } from './setupWindowController.ts';
export { registerSetupWindowHandlers } from './setupWindowHandlers.ts';

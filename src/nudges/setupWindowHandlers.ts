import { registerHandlers } from '../bridge/handlers.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import type { SetupWindowController } from './setupWindowController.ts';

export interface SetupWindowDeps {
  getSetupWindowController(): SetupWindowController | null;
  openSettingsExtensionsTab(): void;
}

export function registerSetupWindowHandlers(registry: ChannelRegistry, deps: SetupWindowDeps) {
  const command = (act: (controller: SetupWindowController) => void) => () => {
    const controller = deps.getSetupWindowController();
    if (controller) act(controller);
    return { success: true as const };
  };
  return registerHandlers(registry, {
    'setup:getItems': () => ({ items: deps.getSetupWindowController()?.getItems() ?? [] }),
    'setup:dismiss': command((controller) => controller.dismiss()),
    'setup:actionTaken': command((controller) => controller.actionTaken()),
    'setup:openExtensions': command((controller) => {
      controller.actionTaken();
      deps.openSettingsExtensionsTab();
    }),
  });
}

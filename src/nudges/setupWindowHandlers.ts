import { registerHandlers } from '../bridge/handlers.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import type { Slots } from '../utils/slots.ts';
import type { SetupWindowController } from './setupWindowController.ts';

export interface SetupWindowDeps {
  services: Slots<{ setupWindowController: SetupWindowController }>;
  openSettingsExtensionsTab(): void;
}

export function registerSetupWindowHandlers(registry: ChannelRegistry, deps: SetupWindowDeps) {
  const command = (act: (controller: SetupWindowController) => void) => () => {
    const controller = deps.services.setupWindowController;
    if (controller) act(controller);
    return { success: true as const };
  };
  return registerHandlers(registry, {
    'setup:getItems': () => ({ items: deps.services.setupWindowController?.getItems() ?? [] }),
    'setup:dismiss': command((controller) => controller.dismiss()),
    'setup:actionTaken': command((controller) => controller.actionTaken()),
    'setup:openExtensions': command((controller) => {
      controller.actionTaken();
      deps.openSettingsExtensionsTab();
    }),
  });
}

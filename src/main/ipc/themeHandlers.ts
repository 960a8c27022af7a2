import { registerHandlers } from '../../bridge/handlers.ts';
import type { ChannelRegistry } from '../../platform/platform.ts';
import type { IpcDeps } from '../ipcDeps.ts';
import { applyEffectiveTheme } from '../windows/uiScale.ts';

export function registerThemeHandlers(registry: ChannelRegistry, { platform }: Pick<IpcDeps, 'platform'>) {
  const { appearance, windows } = platform;
  registry.listen('theme:effectiveChanged', (sender, isDark) => applyEffectiveTheme(sender, Boolean(isDark)));
  appearance.onChange((prefersDark) => {
    for (const window of windows.all()) window.push('theme:systemUpdated', prefersDark);
  });
  return registerHandlers(registry, { 'theme:getSystemPrefersDark': () => appearance.prefersDark() });
}

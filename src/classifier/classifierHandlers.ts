import { DESKTOP_DEFAULTS } from '@workmosaic/shared';
import { z } from 'zod';
import { registerHandlers } from '../bridge/handlers.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import type { DesktopSettingsManager } from '../settings/index.ts';
import type { DistractionClassifier } from './distractionClassifier.ts';

interface Deps {
  getSettingsManager(): DesktopSettingsManager | null;
  getClassifier(): DistractionClassifier | null;
}

export function registerClassifierHandlers(registry: ChannelRegistry, deps: Deps) {
  const { getSettingsManager: settings } = deps;
  const isEnabled = () => settings()?.isExperimentalAIEnabled() ?? false;
  const cacheMinutes = () =>
    settings()?.getAICacheDurationMinutes() ?? DESKTOP_DEFAULTS.ai_cache_duration_minutes;

  return registerHandlers(registry, {
    'classifier:isExperimentalAIEnabled': isEnabled,
    'classifier:setExperimentalAIEnabled': {
      args: [z.boolean()],
      refuse: isEnabled,
      handle: (_, enabled) => settings()?.setExperimentalAIEnabled(enabled) ?? false,
    },
    'classifier:getStatus': () => ({
      ai_classification_level: settings()?.getAIClassificationLevel() ?? 'off',
      experimental_ai_enabled: isEnabled(),
      ai_cache_duration_minutes: cacheMinutes(),
      cacheStatus: deps.getClassifier()?.cacheStatus ?? {
        textClassifications: 0,
        permanentClassifications: 0,
      },
      totalAPICalls: 0,
    }),
    'classifier:setLevel': {
      args: [z.enum(['off', 'app_name', 'app_name_title'])],
      refuse: () => false,
      handle(_, level) {
        const manager = settings();
        if (!manager) return false;
        manager.setAIClassificationLevel(level);
        deps
          .getClassifier()
          ?.judgeAppInFront()
          .catch(() => undefined);
        return true;
      },
    },
    'classifier:getAICacheDuration': cacheMinutes,
    'classifier:setAICacheDuration': {
      args: [z.number()],
      refuse: cacheMinutes,
      handle: (_, minutes) => settings()?.setAICacheDurationMinutes(minutes) ?? cacheMinutes(),
    },
  });
}

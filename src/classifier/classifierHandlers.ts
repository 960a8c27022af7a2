import { type AiClassificationLevel, aiClassificationLevel } from '@workmosaic/shared';
import { z } from 'zod';
import { registerHandlers } from '../bridge/handlers.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import type { DesktopSettingsManager } from '../settings/index.ts';
import type { Slots } from '../utils/slots.ts';
import type { DistractionClassifier } from './distractionClassifier.ts';
import { cacheMinutes } from './textClassifier.ts';

const LONGEST_CACHE_MINUTES = 24 * 60;

interface Deps {
  services: Slots<{ settingsManager: DesktopSettingsManager; classifier: DistractionClassifier }>;
}

export function registerClassifierHandlers(registry: ChannelRegistry, { services }: Deps) {
  const levelNow = () => aiClassificationLevel(services.settingsManager?.settings ?? {});
  const isEnabled = () => levelNow() !== 'off';
  const cacheMinutesNow = () => cacheMinutes(services.settingsManager?.settings ?? {});
  /** False while there are no settings. */
  const setLevel = (level: AiClassificationLevel) => {
    const manager = services.settingsManager;
    void manager?.update({ ai_classification_level: level, experimental_ai_enabled: level !== 'off' });
    return manager !== undefined;
  };

  return registerHandlers(registry, {
    'classifier:isExperimentalAIEnabled': isEnabled,
    'classifier:setExperimentalAIEnabled': {
      args: [z.boolean()],
      refuse: isEnabled,
      handle(_, enabled) {
        const level = isEnabled() ? levelNow() : 'app_name_title';
        return setLevel(enabled ? level : 'off') && enabled;
      },
    },
    'classifier:getStatus': () => ({
      ai_classification_level: levelNow(),
      experimental_ai_enabled: isEnabled(),
      ai_cache_duration_minutes: cacheMinutesNow(),
      cacheStatus: services.classifier?.cacheStatus ?? {
        textClassifications: 0,
        permanentClassifications: 0,
      },
      totalAPICalls: 0,
    }),
    'classifier:setLevel': {
      args: [z.enum(['off', 'app_name', 'app_name_title'])],
      refuse: () => false,
      handle(_, level) {
        if (!setLevel(level)) return false;
        services.classifier?.judgeAppInFront().catch(() => undefined);
        return true;
      },
    },
    'classifier:getAICacheDuration': cacheMinutesNow,
    'classifier:setAICacheDuration': {
      args: [z.number()],
      refuse: cacheMinutesNow,
      handle(_, minutes) {
        const ai_cache_duration_minutes = Math.min(LONGEST_CACHE_MINUTES, Math.max(1, minutes));
        void services.settingsManager?.update({ ai_cache_duration_minutes });
        return cacheMinutesNow();
      },
    },
  });
}

import { type AiClassificationLevel, aiClassificationLevel } from '@workmosaic/shared';
import { z } from 'zod';
import { registerHandlers } from '../bridge/handlers.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import type { DesktopSettingsManager } from '../settings/index.ts';
import type { DistractionClassifier } from './distractionClassifier.ts';
import { cacheMinutes } from './textClassifier.ts';

const LONGEST_CACHE_MINUTES = 24 * 60;

interface Deps {
  getSettingsManager(): DesktopSettingsManager | null;
  getClassifier(): DistractionClassifier | null;
}

export function registerClassifierHandlers(registry: ChannelRegistry, deps: Deps) {
  const { getSettingsManager } = deps;
  const levelNow = () => aiClassificationLevel(getSettingsManager()?.settings ?? {});
  const isEnabled = () => levelNow() !== 'off';
  const cacheMinutesNow = () => cacheMinutes(getSettingsManager()?.settings ?? {});
  /** False while there are no settings. */
  const setLevel = (level: AiClassificationLevel) => {
    const manager = getSettingsManager();
    void manager?.update({ ai_classification_level: level, experimental_ai_enabled: level !== 'off' });
    return manager !== null;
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
        if (!setLevel(level)) return false;
        deps
          .getClassifier()
          ?.judgeAppInFront()
          .catch(() => undefined);
        return true;
      },
    },
    'classifier:getAICacheDuration': cacheMinutesNow,
    'classifier:setAICacheDuration': {
      args: [z.number()],
      refuse: cacheMinutesNow,
      handle(_, minutes) {
        const ai_cache_duration_minutes = Math.min(LONGEST_CACHE_MINUTES, Math.max(1, minutes));
        void getSettingsManager()?.update({ ai_cache_duration_minutes });
        return cacheMinutesNow();
      },
    },
  });
}

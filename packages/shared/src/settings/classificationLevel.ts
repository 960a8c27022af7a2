import type { AiClassificationLevel, Settings } from './settings.ts';

const LEVELS: readonly unknown[] = ['off', 'app_name', 'app_name_title'] satisfies AiClassificationLevel[];

/** What of an application the backend is told to judge it by. Earlier versions had a switch, and a level "visual". */
export function aiClassificationLevel(
  settings: Partial<Pick<Settings, 'ai_classification_level' | 'experimental_ai_enabled'>>,
): AiClassificationLevel {
  const level: string | undefined = settings.ai_classification_level;
  if (LEVELS.includes(level)) return level as AiClassificationLevel;
  return level === 'visual' || settings.experimental_ai_enabled ? 'app_name_title' : 'off';
}

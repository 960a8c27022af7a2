import type { Settings } from '@workmosaic/shared';
import { useCallback, useEffect, useMemo, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import { requireBridge, useSettingsPush } from './settingsPush.ts';

/** What the blocker may ask a person to type before it opens; each takes a moment to write, and to mean. */
export const UNLOCK_PHRASE_PRESETS = [
  'I accept what opening this costs me',
  'I know that this breaks my focus now',
  'This is an emergency I must handle',
  'I will be back at my work very soon',
];

const MIN_PHRASES = 4;
const MIN_PHRASE_CHARS = 15;
const MIN_PHRASE_SPACES = 3;
const IMAGE_MODES = ['basic', 'memes'];
const THEMES = ['light', 'dark', 'system'];

export function usePersonalization() {
  const [unlockPhrases, setUnlockPhrases] = useState(UNLOCK_PHRASE_PRESETS);
  const [blockerImageMode, storeImageMode] = useState<Settings['blocker_image_mode']>('basic');
  const [theme, storeTheme] = useState<Settings['theme']>('dark');

  const apply = useCallback((values: Partial<Settings>) => {
    if (values.unlock_phrases) setUnlockPhrases(values.unlock_phrases);
    if (IMAGE_MODES.includes(values.blocker_image_mode ?? '')) storeImageMode(values.blocker_image_mode!);
    if (THEMES.includes(values.theme ?? '')) storeTheme(values.theme!);
    return Boolean(values.unlock_phrases || values.blocker_image_mode || values.theme);
  }, []);

  const load = useCallback(async () => {
    try {
      apply((await desktopApi()?.getSettings()) ?? {});
    } catch (error) {
      console.error('[usePersonalization] Failed to load the settings:', error);
    }
  }, [apply]);

  useEffect(() => void load(), [load]);
  useSettingsPush(apply, load);

  const storePhrases = useCallback(async (phrases: string[]) => {
    await requireBridge().updateSettings({ unlock_phrases: phrases });
    setUnlockPhrases(phrases);
  }, []);

  const addUnlockPhrase = useCallback(
    async (text: string) => {
      requireBridge();
      const phrase = text.trim();
      if (!phrase) throw new Error('Phrase cannot be empty');
      if (phrase.length < MIN_PHRASE_CHARS) throw new Error('Phrase must be at least 15 characters');
      if (phrase.split(' ').length - 1 < MIN_PHRASE_SPACES) {
        throw new Error('Phrase must contain at least 3 spaces');
      }
      if (unlockPhrases.includes(phrase)) throw new Error('This phrase already exists');
      await storePhrases([...unlockPhrases, phrase]);
    },
    [unlockPhrases, storePhrases],
  );

  const removeUnlockPhrase = useCallback(
    async (phrase: string) => {
      requireBridge();
      if (unlockPhrases.length <= MIN_PHRASES) {
        throw new Error('You must have at least 4 phrases configured');
      }
      await storePhrases(unlockPhrases.filter((kept) => kept !== phrase));
    },
    [unlockPhrases, storePhrases],
  );

  const setBlockerImageMode = useCallback(async (mode: Settings['blocker_image_mode']) => {
    const api = requireBridge();
    storeImageMode(mode);
    await api.updateSettings({ blocker_image_mode: mode });
  }, []);

  const setTheme = useCallback(async (next: Settings['theme']) => {
    const api = requireBridge();
    storeTheme(next);
    await api.updateSettings({ theme: next });
  }, []);

  return useMemo(
    () => ({
      unlockPhrases,
      blockerImageMode,
      theme,
      addUnlockPhrase,
      removeUnlockPhrase,
      setBlockerImageMode,
      setTheme,
    }),
    [
      unlockPhrases,
      blockerImageMode,
      theme,
      addUnlockPhrase,
      removeUnlockPhrase,
      setBlockerImageMode,
      setTheme,
    ],
  );
}

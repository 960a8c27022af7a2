import type { Settings } from '@workmosaic/shared';
import { useCallback, useMemo } from 'react';
import { requireBridge, type SettingsCopy } from './useSettingsCopy.ts';

/** Phrases that unlock the blocker; each takes a moment to write, and to mean. */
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

export function usePersonalization({ settings, isLoading, take }: SettingsCopy) {
  const unlockPhrases = (isLoading ? null : settings.unlock_phrases) ?? UNLOCK_PHRASE_PRESETS;
  const blockerImageMode = IMAGE_MODES.includes(settings.blocker_image_mode)
    ? settings.blocker_image_mode
    : 'basic';
  const theme = THEMES.includes(settings.theme) ? settings.theme : 'dark';

  const storePhrases = useCallback(
    async (phrases: string[]) => {
      await requireBridge().updateSettings({ unlock_phrases: phrases });
      take({ unlock_phrases: phrases });
    },
    [take],
  );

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

  const setBlockerImageMode = useCallback(
    async (mode: Settings['blocker_image_mode']) => {
      const api = requireBridge();
      take({ blocker_image_mode: mode });
      await api.updateSettings({ blocker_image_mode: mode });
    },
    [take],
  );

  const setTheme = useCallback(
    async (next: Settings['theme']) => {
      const api = requireBridge();
      take({ theme: next });
      await api.updateSettings({ theme: next });
    },
    [take],
  );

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

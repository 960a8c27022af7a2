import { useEffect, useRef, useState } from 'react';

export type AutosaveStatus = 'idle' | 'saving' | 'saved' | 'error';

/** Stores a text without blanks around it. */
export type SaveText = (text: string) => Promise<{ success: boolean } | null | undefined>;

const SAVE_DELAY_MS = 800;
const SAVED_MARK_MS = 2000;

/**
 * Saves a text while the person types: a moment after the last change, and once more when the screen goes away
 * before that. The first text seen once `ready` counts as saved.
 */
export function useAutosave(
  value: string,
  ready: boolean,
  save: SaveText,
  onSaved?: (text: string) => void,
): AutosaveStatus {
  const [status, setStatus] = useState<AutosaveStatus>('idle');
  const calls = useRef({ save, onSaved });
  calls.current = { save, onSaved };
  const [saved, setSaved] = useState<{ text: string }>();
  if (ready && !saved) setSaved({ text: value });
  /** `sent` is the text of the last save that didn't fail, ended or not. */
  const texts = useRef<{ shown?: string; sent?: string }>({});

  // Runs again when a save has ended: the person may have gone back to the earlier text meanwhile.
  useEffect(() => {
    if (!ready || !saved) return;
    const known = texts.current;
    known.shown = value;
    known.sent ??= saved.text;
    if (value === saved.text) return;
    const timer = setTimeout(async () => {
      setStatus('saving');
      known.sent = value;
      if (!(await store(calls.current.save, value))) {
        if (known.sent === value) known.sent = saved.text;
        return setStatus('error');
      }
      setSaved({ text: value });
      setStatus('saved');
      calls.current.onSaved?.(value.trim());
    }, SAVE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [value, ready, saved]);

  useEffect(() => {
    if (status !== 'saved') return;
    const timer = setTimeout(() => setStatus('idle'), SAVED_MARK_MS);
    return () => clearTimeout(timer);
  }, [status]);

  useEffect(() => {
    const known = texts.current;
    return () => {
      if (known.shown !== undefined && known.shown !== known.sent)
        void store(calls.current.save, known.shown);
    };
  }, []);

  return status;
}

const store = async (save: SaveText, text: string): Promise<boolean> => {
  try {
    return (await save(text.trim()))?.success === true;
  } catch {
    return false;
  }
};

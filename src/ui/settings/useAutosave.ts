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
  const texts = useRef<{ saved?: string; pending?: string }>({});

  useEffect(() => {
    if (!ready) return;
    const known = texts.current;
    known.saved ??= value;
    if (value === known.saved) {
      known.pending = undefined;
      return;
    }
    known.pending = value;
    const timer = setTimeout(async () => {
      setStatus('saving');
      if (!(await store(calls.current.save, value))) return setStatus('error');
      known.saved = value;
      // What was typed meanwhile waits for a save of its own.
      if (known.pending === value) known.pending = undefined;
      setStatus('saved');
      calls.current.onSaved?.(value.trim());
    }, SAVE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [value, ready]);

  useEffect(() => {
    if (status !== 'saved') return;
    const timer = setTimeout(() => setStatus('idle'), SAVED_MARK_MS);
    return () => clearTimeout(timer);
  }, [status]);

  useEffect(() => {
    const known = texts.current;
    return () => {
      if (known.pending !== undefined && known.pending !== known.saved) {
        void store(calls.current.save, known.pending);
      }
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

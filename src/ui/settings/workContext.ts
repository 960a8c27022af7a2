import { desktopApi } from '../desktopApi.ts';
import { type AutosaveStatus, type SaveText, useAutosave } from './useAutosave.ts';

/** The most characters of a person's work context, wherever it is typed. */
export const WORK_CONTEXT_MAX_CHARS = 2000;

const saveWorkContext: SaveText = async (text) => desktopApi()?.taskContext.set(text);

/** Keeps what the person says about their work, on this device. `ready` once the stored text has been read. */
export const useWorkContextAutosave = (
  text: string,
  ready: boolean,
  onSaved?: (text: string) => void,
): AutosaveStatus => useAutosave(text, ready, saveWorkContext, onSaved);

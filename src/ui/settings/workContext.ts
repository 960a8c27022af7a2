import { desktopApi } from '../desktopApi.ts';
import { type AutosaveStatus, type SaveText, useAutosave } from './useAutosave.ts';

/** The most characters of a person's work context, wherever it is typed. */
export const WORK_CONTEXT_MAX_CHARS = 2000;

/** Copied for the person to ask an assistant that knows them; its answer is pasted back as their work context. */
export const WORK_CONTEXT_PROMPT = `List 2-6 durable facts about my work, based on what you know about me. They will guide an automatic time tracker in labeling what I work on.

Rules:
- One line per fact, each starting with "User".
- Only stable, long-term facts: roles, companies or organizations and what they do, fields of study.
- No short-lived projects, deadlines, or current tasks.
- No personal details: no name, location, age, or anything outside work.
- If you don't know enough, output fewer lines. Never guess.

Example format:
User is a software engineer at a consumer hardware company
User studies mechanical engineering`;

const saveWorkContext: SaveText = async (text) => desktopApi()?.taskContext.set(text);

/** Keeps what the person says about their work, on this device. `ready` once the stored text has been read. */
export const useWorkContextAutosave = (
  text: string,
  ready: boolean,
  onSaved?: (text: string) => void,
): AutosaveStatus => useAutosave(text, ready, saveWorkContext, onSaved);

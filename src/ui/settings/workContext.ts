import { useEffect, useRef, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import { useAuthState } from '../state/index.ts';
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

/** Keeps what the person says about their work, on this device. `ready` once the stored text has been read. */
export function useWorkContextAutosave(
  text: string,
  ready: boolean,
  onSaved?: (text: string) => void,
): AutosaveStatus {
  // The background process stores for whoever is signed in, and an account switch ends the screen with a last save.
  const [writer] = useState(useAuthState().user?.id);
  const signedIn = useRef(writer);
  useEffect(
    () =>
      desktopApi()?.auth.onAuthStateChange((session) => {
        signedIn.current = session?.user?.id;
      }),
    [],
  );
  const save: SaveText = async (typed) =>
    signedIn.current === writer ? desktopApi()?.taskContext.set(typed) : undefined;
  return useAutosave(text, ready, save, onSaved);
}

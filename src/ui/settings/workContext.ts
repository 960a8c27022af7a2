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

/** Lines that the background process writes into a new account's work context. The person wrote none of them. */
const NAME_LINES = /^(?:On .+, t|T)he user's name is .+$/gm;

/** False while nobody is signed in, or when it could not be stored. */
export async function replaceWorkContext(text: string): Promise<boolean> {
  return (await desktopApi()?.taskContext.set(text))?.success === true;
}

/** Stores the text unless the account has a context of its own already. False when it has to be offered again. */
export async function offerWorkContext(text: string): Promise<boolean> {
  const stored = (await desktopApi()?.taskContext.get())?.context ?? '';
  if (stored.replace(NAME_LINES, '').trim() !== '') return true;
  const both = `${stored}\n${text}`.trim();
  return replaceWorkContext(both.length <= WORK_CONTEXT_MAX_CHARS ? both : text);
}

const KEPT_KEY = 'work_context_before_sign_in';

/** The text that was typed on this device while nobody was signed in. */
function readKeptWorkContext(): string {
  try {
    return localStorage.getItem(KEPT_KEY) ?? '';
  } catch {
    return '';
  }
}

/** Keeps a text that belongs to no account yet; an empty one forgets it. False when it could not be kept. */
export function keepWorkContext(text: string): boolean {
  try {
    if (text) localStorage.setItem(KEPT_KEY, text);
    else localStorage.removeItem(KEPT_KEY);
    return true;
  } catch {
    return false;
  }
}

/** Gives the newly signed-in account the text that has waited for one. */
export function useKeptWorkContext(): void {
  const userId = useAuthState().user?.id;
  useEffect(() => {
    const text = readKeptWorkContext();
    if (!userId || !text) return;
    offerWorkContext(text).then(
      (isSettled) => void (isSettled && keepWorkContext('')),
      (error) => console.error('[WorkContext] Saving context failed:', error),
    );
  }, [userId]);
}

/** The text of who is signed in, or the one that waits for an account. */
export async function readWorkContext(userId: string | undefined): Promise<string> {
  if (!userId) return readKeptWorkContext();
  return (await desktopApi()?.taskContext.get())?.context ?? '';
}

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
  const save: SaveText = async (typed) => {
    if (signedIn.current !== writer) return undefined;
    return writer ? desktopApi()?.taskContext.set(typed) : { success: keepWorkContext(typed) };
  };
  return useAutosave(text, ready, save, onSaved);
}

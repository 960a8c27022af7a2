import { desktopApi } from '../desktopApi.ts';
import { WORK_CONTEXT_MAX_CHARS } from '../settings/index.ts';

export { WORK_CONTEXT_PROMPT } from '../settings/index.ts';

/** The most characters that the step's field takes. */
export const WORK_CONTEXT_STEP_MAX = WORK_CONTEXT_MAX_CHARS;

/** Lines that the background process writes into a new account's work context. The person wrote none of them. */
const NAME_LINES = /^(?:On .+, t|T)he user's name is .+$/gm;

export function logWorkContextFailure(error: unknown): false {
  console.error('[WorkContext] Saving context failed:', error);
  return false;
}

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

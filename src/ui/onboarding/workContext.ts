import { WORK_CONTEXT_MAX_CHARS } from '../settings/index.ts';

export {
  keepWorkContext,
  offerWorkContext,
  replaceWorkContext,
  WORK_CONTEXT_PROMPT,
} from '../settings/index.ts';

/** The most characters that the step's field takes. */
export const WORK_CONTEXT_STEP_MAX = WORK_CONTEXT_MAX_CHARS;

export function logWorkContextFailure(error: unknown): false {
  console.error('[WorkContext] Saving context failed:', error);
  return false;
}

/** The most characters of a person's work context, wherever it is typed. */
export const WORK_CONTEXT_MAX_CHARS = 2000;

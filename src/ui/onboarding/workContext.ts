import { WORK_CONTEXT_MAX_CHARS } from '../settings/index.ts';

/** The most characters that the step's field takes. */
export const WORK_CONTEXT_STEP_MAX = WORK_CONTEXT_MAX_CHARS;

/** Copied for the person to ask an assistant that knows them; its answer is pasted back as their work context. */
export const WORK_CONTEXT_PROMPT = `I use an automatic time tracker that names what I work on. Help it to understand my work.
From what you already know about me, write two to six durable facts about my work.

- One line per fact, and start each line with "User".
- Only stable, long-term facts: my roles, the companies or organizations I work for and what they do, my fields of study.
- No short-lived projects, deadlines or current tasks.
- No personal details: no name, no location, no age, nothing outside work.
- Write fewer lines rather than guess.
- Answer with the lines alone.

Example of the format:
User is a product designer at a company that makes hearing aids
User studies cognitive science`;

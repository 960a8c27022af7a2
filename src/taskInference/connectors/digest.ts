import { win32 } from 'node:path';
import { cutText, oneLine, textOf, textOr } from '@workmosaic/shared';
import { scrub, scrubLines } from '../textScrub.ts';
import { CODING_AGENT_CONFIG, type PromptEvent } from './connector.ts';

const { DIGEST_MAX_CHARS, PROMPT_RING_SIZE, SCRUB_INPUT_CAP } = CODING_AGENT_CONFIG;
const SEPARATOR = '  ·  ';

/**
 * A worktree that an agent made, under a name that it made up: in the repository or beside it, or in a folder of the
 * agent's own, below the repository's name.
 */
export const WORKTREE = new RegExp(
  [
    String.raw`[\\/]\.(?:claude|gemini)[\\/]worktrees[\\/][^\\/\s]+`,
    String.raw`[\\/]?\.(?:worktrees|conductor)[\\/][^\\/\s]+`,
    String.raw`(?=[\\/])(?<=[\\/](?:\.cursor[\\/]worktrees|\.claude-worktrees|conductor[\\/]workspaces)[\\/][^\\/]+)[\\/][^\\/\s]+`,
  ].join('|'),
);

type Prompt = Pick<PromptEvent, 'ts' | 'cwd' | 'text'>;

/** The prompts in one line, newest first, each behind the name of its working folder. */
export function digest(prompts: readonly Prompt[], maxChars: number = DIGEST_MAX_CHARS): string {
  let line = '';
  // Among equal times the later in the list is the newer.
  for (const { cwd, text } of prompts.toReversed().toSorted((a, b) => (b.ts ?? 0) - (a.ts ?? 0))) {
    const words = oneLine(text);
    if (words === '') continue;
    const folder = folderName(cwd);
    const piece = folder ? `[${folder}] ${words}` : words;
    const start = line ? line + SEPARATOR : '';
    if (start.length >= maxChars) break;
    line = cutText(start + piece, maxChars);
    if (start.length + piece.length >= maxChars) break;
  }
  return line;
}

/** The prompts in a line made by `digest`, oldest first. The folder's name is empty where it isn't known. */
export function promptsIn(line: string): { folder: string; text: string }[] {
  return line
    .split(SEPARATOR)
    .map((piece) => {
      const [start = '', folder = ''] = /^\[([^\]]+)\] /.exec(piece) ?? [];
      return { folder, text: piece.slice(start.length) };
    })
    .reverse();
}

/** What a span says of its prompts. Scrubbed once more for the folders' names, which can make it longer. */
export function surfaceTextOf(scrubbedPrompts: readonly Prompt[]): string {
  return cutText(scrub(digest(scrubbedPrompts)), DIGEST_MAX_CHARS);
}

interface Chained {
  /** The end of what was asked before it in its conversation. */
  before?: string;
}

/** What is kept of a conversation's last prompt. */
export type LastPrompt = Pick<PromptEvent, 'text' | 'atWorkSince'>;

/** The prompts, oldest first, each with the one before it; `lastPrompts` keeps that from one call to the next. */
export function chained<Event extends PromptEvent>(
  prompts: readonly Event[],
  lastPrompts = new Map<string, LastPrompt>(),
): (Event & Chained)[] {
  return prompts.map((prompt) => {
    const conversation = prompt.session_key ?? prompt.sessionId;
    const last = lastPrompts.get(conversation);
    const atWorkSince = prompt.isQueued ? last?.atWorkSince : prompt.ts;
    lastPrompts.set(conversation, { text: prompt.text.slice(-SCRUB_INPUT_CAP), atWorkSince });
    return { ...prompt, before: last?.text, atWorkSince };
  });
}

/** Chained prompts without their secrets. One that is only a secret may follow a prompt that names it. */
export function scrubbed<Event extends PromptEvent & Chained>(prompts: readonly Event[]): Event[] {
  return prompts.map((prompt) => {
    const [text] = scrubLines([prompt.before ?? '', scrub(headOf(prompt.text))], 1);
    return { ...prompt, before: undefined, text };
  });
}

/** Without the word at its end, which may be half a secret. */
function headOf(text: string): string {
  return text.length > SCRUB_INPUT_CAP ? text.slice(0, SCRUB_INPUT_CAP).replace(/(?<!\S)\S+$/, '') : text;
}

/** The newest prompts, as many as a span keeps, oldest first. */
export function newestPrompts<Event extends Prompt>(prompts: readonly Event[]): Event[] {
  return prompts.toSorted((a, b) => (a.ts ?? 0) - (b.ts ?? 0)).slice(-PROMPT_RING_SIZE);
}

/** The repository's name behind a slash, as no folder is called, or else the name of the folder. */
export function workplace(repository: unknown, folder: unknown): string {
  const name = textOf(repository)
    .split(/[/:\\]/)
    .findLast(Boolean);
  return name ? `/${name.replace(/\.git$/, '')}` : folderName(textOr(folder, null));
}

/**
 * The folder's name; in a worktree that of the repository. By the rules of Windows, which know both kinds of separator.
 */
export function folderName(cwd: string | null): string {
  return cwd ? win32.basename(cwd.replace(WORKTREE, '')) : '';
}

import type { ReadLine } from '../typedLines/index.ts';

/** The signed-in person's name as an application shows it. */
export interface SelfName {
  app: string;
  name: string;
}

/** Whose words a window shows, which decides what in them can be the person's finished work. */
export type Writers =
  /** Every line begins with its sender. */
  | 'signed'
  /** The person alone. */
  | 'own'
  /** Colleagues too, on a page that comes into view piece by piece. */
  | 'shared'
  /** Anybody. */
  | 'unknown';

/** What one read of a window comes to, however it was read. */
export interface ExtractResult {
  /** Scrubbed and within the budget; null exactly when the read is degraded. */
  text: string | null;
  degraded: boolean;
  reason?: string;
  /** The conversation's title, where the window's own title doesn't name it. */
  convo?: string | null;
  /** The view should have shown a title, so that a missing one counts against the rules. */
  mines?: boolean;
  self?: SelfName;
  /** The whole view, oldest line first. Not scrubbed: whoever keeps a line cleans it. */
  lines?: ReadLine[];
  /** For the log; never content. */
  meta?: Record<string, unknown>;
}

export function degraded(
  reason: string,
  found: Pick<ExtractResult, 'convo' | 'mines' | 'self'> = {},
): ExtractResult {
  return { text: null, degraded: true, reason, ...found };
}

/** The sender in front of a rendered line, with its colon. */
export function authorOf(line: string): string | null {
  return /^[^:\n]{1,60}:(?=\s)/.exec(line)?.[0] ?? null;
}

/** The engine's log. It hears of lengths and reasons, never of text. */
export interface EventLog {
  log(event: Record<string, unknown>): void;
}

import { cutText } from '@workmosaic/shared';
import { scrub, scrubLines } from '../textScrub.ts';
import type { ReadLine } from '../typedLines/index.ts';
import { authorOf } from './extractResult.ts';

export const APP_TEXT_MAX_CHARS = 500;
/** Keeps a surface's text on one line. */
export const SEP = '  ·  ';
export const ASSISTANT_TURN_CLIP = 150;
/** A line that a window shows this often is a label of its interface. */
const REPEAT_CHROME_MIN = 3;
const MIN_TEXT_CHARS = 80;

/** A view's lines, oldest first, and as much of them as the budget holds, scrubbed. */
export interface Packed {
  text: string;
  lines: ReadLine[];
}

export interface Turn extends Pick<ReadLine, 'seq' | 'list'> {
  /** "You", another's name, or null when nothing named it. */
  sender: string | null;
  body: string;
}

export function newestOf(lines: readonly string[]): Packed {
  return { text: capTail(scrub(packNewest(lines))), lines: lines.map((text) => ({ text, author: null })) };
}

export function newestMessagesOf(turns: readonly Turn[]): Packed {
  const lines = turns.filter(({ body }) => body).map(lineOf);
  const texts = lines.map(({ text }) => text);
  return { text: capTail(scrub(packNewest(texts, APP_TEXT_MAX_CHARS, authorOf))), lines };
}

export function userFirstOf(turns: readonly Turn[]): Packed {
  // The newest turn comes first.
  return { text: capHead(scrub(packUserPriority(turns))), lines: turns.map(lineOf) };
}

function lineOf({ sender, body, ...place }: Turn): ReadLine {
  return { text: renderTurn({ sender, body }), author: sender ? `${sender}:` : null, ...place };
}

/** The newest whole lines that fit, in reading order; else the head of the newest. */
export function packNewest(
  lines: readonly string[],
  max = APP_TEXT_MAX_CHARS,
  leadOf?: (line: string) => string | null,
): string {
  let first = lines.length;
  for (let used = -SEP.length; first > 0; first--) {
    used += SEP.length + lines[first - 1].length;
    if (used > max) break;
  }
  const from = Math.max(0, Math.min(first, lines.length - 1));
  // Scrubbed before they are joined, with the lines before them in sight: otherwise secrets lose their known shapes.
  const text = scrubLines(lines, from, lines.length, leadOf).join(SEP);
  return from === first ? text : headOf(text, max);
}

/** The person's own turns first, then the heads of the others; the result reads newest first. */
export function packUserPriority(turns: readonly Turn[], max = APP_TEXT_MAX_CHARS): string {
  const bodies = turns.map(({ body }) => body);
  const kept = new Map<number, string>();
  let used = -SEP.length;
  for (const isUserTier of [true, false]) {
    for (let i = turns.length - 1; i >= 0; i--) {
      if ((turns[i].sender === 'You') !== isUserTier) continue;
      const [body] = scrubLines(bodies, i, i + 1);
      const whole = renderTurn({ ...turns[i], body }, isUserTier ? undefined : ASSISTANT_TURN_CLIP);
      const fits = used + SEP.length + whole.length <= max;
      if (fits || kept.size === 0) {
        const line = fits ? whole : headOf(whole, max);
        kept.set(i, line);
        used += SEP.length + line.length;
      }
      if (!fits) break;
    }
  }
  return [...kept]
    .sort(([a], [b]) => b - a)
    .map(([, line]) => line)
    .join(SEP);
}

export function renderTurn({ sender, body }: Turn, clip = Number.POSITIVE_INFINITY): string {
  const safe = body.length > clip ? scrub(body) : body;
  const shown = safe.length > clip ? `${cutText(safe, clip)}…` : safe;
  return sender ? `${sender}: ${shown}` : shown;
}

/** Scrubbed before it is cut: half a secret has no shape that the scrubber knows. */
function headOf(line: string, max: number): string {
  return capHead(scrub(line), max);
}

export function capHead(text: string, max = APP_TEXT_MAX_CHARS): string {
  return text.length > max ? `${cutText(text, max - 1)}…` : text;
}

/** Keeps the end of a text. The mark of the cut comes on top of `max`. */
export function capTail(text: string, max = APP_TEXT_MAX_CHARS): string {
  return text.length > max ? `…${text.slice(-max).replace(/^[\uDC00-\uDFFF]/, '')}` : text;
}

/** The text of lines that no rule has sorted, scrubbed and within the budget; null when they say too little. */
export function packHarvest(lines: readonly string[]): string | null {
  const content = dropRepeatedChrome(lines);
  return contentLength(content) < MIN_TEXT_CHARS ? null : capTail(scrub(packNewest(content)));
}

/** Drops the lines that repeat often, unless nothing else is there. */
function dropRepeatedChrome(lines: readonly string[]): readonly string[] {
  const counts = new Map<string, number>();
  for (const line of lines) counts.set(line, (counts.get(line) ?? 0) + 1);
  const kept = lines.filter((line) => counts.get(line)! < REPEAT_CHROME_MIN);
  return kept.length > 0 ? kept : lines;
}

/** Drops empty lines, and those that only repeat the one before. */
export function dropEchoes(lines: readonly string[]): string[] {
  return lines.filter(Boolean).filter((line, i, all) => line !== all[i - 1]);
}

export function contentLength(lines: readonly string[]): number {
  return lines.reduce((sum, line) => sum + line.length, 0);
}

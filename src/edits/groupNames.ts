import { cutText, oneLine, rankedTotals, sumOf } from '@workmosaic/shared';
import type { RunBlock } from '../stats/index.ts';

export const NAME_MAX = 80;
/** A group whose second task holds this much of its time is two efforts. */
const TWO_EFFORT_SHARE = 0.25;
const SHORTEST_LEAD_WORD = 3;
/** They would fit any day. */
const BANNED = /^(?:work|various|misc|miscellaneous|mixed|tasks|browsing|other|general|stuff)$/i;

export interface TaskShare {
  title: string;
  /** Active minutes. */
  min: number;
}

/** The longest first. */
export function tasksOf(blocks: readonly RunBlock[]): TaskShare[] {
  const totals = rankedTotals(
    blocks,
    (block) => block.title,
    (block) => block.activeMin,
  );
  return totals.map(([title, min]) => ({ title, min }));
}

function plainLine(text: unknown): string {
  return typeof text === 'string' ? oneLine(text.replace(/[—–]/g, '-')) : '';
}

export const shortTitle = (title: string): string => cutText(plainLine(title), NAME_MAX);

/** Null for a name that is empty or too long: none is shortened to fit. */
export function usableName(given: unknown): string | null {
  const name = plainLine(given);
  return name === '' || name.length > NAME_MAX ? null : name;
}

/** The proposed name, if it names anything. */
export function nameFor(proposed: unknown, fallback: string): string {
  const name = usableName(proposed);
  return name === null || BANNED.test(name) ? fallback : name;
}

/** The name that a group of one task or of two large ones must have; null where any may be proposed. */
export function compositionName(tasks: readonly TaskShare[]): string | null {
  if (tasks.length <= 1) return tasks[0]?.title ?? null;
  if (!(tasks[1].min / sumOf(tasks, (task) => task.min) >= TWO_EFFORT_SHARE)) return null;
  const [first, second] = [tasks[0].title.trim(), tasks[1].title.trim()];
  const [lead] = first.split(' ', 1);
  const repeatsLead =
    lead.length >= SHORTEST_LEAD_WORD && second.toLowerCase().startsWith(`${lead.toLowerCase()} `);
  const name = `${first} and ${repeatsLead ? second.slice(lead.length + 1) : second}`;
  return name.length > NAME_MAX ? first : name;
}

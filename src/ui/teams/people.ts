import { formatLastSeen } from '../time/index.ts';

export const capitalizeFirst = <T extends string | null | undefined>(text: T): T | string =>
  text ? text.charAt(0).toUpperCase() + text.slice(1) : text;

/** Two letters for a person or team without a picture. */
export function initialsOf(name: string): string {
  const words = (name.match(/[\p{L}\p{N}]+/gu) ?? []).map((word) => [...word]);
  const [first, ...others] = words;
  if (first === undefined) return '?';
  const letters = others.length > 0 ? [first[0], others[others.length - 1][0]] : first.slice(0, 2);
  return letters.join('').toUpperCase();
}

/** A hue from 0 to 359: one person, given by their user id, has one colour everywhere. */
export function nameHue(text: string): number {
  let hue = 0;
  for (let index = 0; index < text.length; index++) hue = (hue * 31 + text.charCodeAt(index)) % 360;
  return hue;
}

/** A person on the roster, as far as it tells whether they share. */
export interface RosterPresence {
  /** ISO 8601 */
  last_alive_at?: string | null;
  /** Worst first. */
  issues?: readonly { kind: string; label: string }[] | null;
  online?: boolean;
}

export interface MemberPresence {
  tone: 'green' | 'amber' | 'gray';
  text: string;
}

const SILENT_KINDS = ['quit', 'stale'];

export function memberPresence({ last_alive_at, issues, online }: RosterPresence): MemberPresence {
  if (!last_alive_at) return { tone: 'gray', text: 'Waiting for their first sync' };
  const issue = issues?.find(({ kind }) => SILENT_KINDS.includes(kind));
  if (issue) return { tone: 'amber', text: capitalizeFirst(issue.label) };
  if (online) return { tone: 'green', text: 'Sharing' };
  return { tone: 'gray', text: `Offline since ${formatLastSeen(last_alive_at)}` };
}

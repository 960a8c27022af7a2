import type { ProfileEntry } from '../stats/index.ts';
import { entriesByIds, type Operation } from './profile.ts';
import { cleaned } from './profileText.ts';

const QUESTION_MAX = 100;

/**
 * The question about a suggestion, as the backend worded it if possible. For retiring an entry the wording is fixed,
 * because there a Yes keeps the entry.
 */
export function questionFor(
  { op, kind, ids, name, question }: Operation,
  entries: readonly ProfileEntry[],
): string {
  const names = entriesByIds(entries, ids).map((entry) => entry.name);
  if (op === 'retire') return `Still working on ${names[0] ?? 'this'}?`;
  const proposed = cleaned(question);
  if (proposed.endsWith('?') && proposed.length <= QUESTION_MAX) return proposed;
  if (op === 'edit') return `Update ${names[0] ?? 'this entry'}?`;
  if (op === 'merge') return `Are ${names.join(' and ')} the same thing?`;
  if (kind === 'workstream') return `Are you working on ${name}?`;
  return kind === 'person' ? `Do you work with ${name}?` : `Is ${name} one of your terms?`;
}

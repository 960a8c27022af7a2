/** Compares the names and texts of a profile. */
import { oneLine, textOf } from '@workmosaic/shared';

const SHORTEST_WORD = 3;
const STOP = new Set('the and for with user users that this from into their work works'.split(' '));

export const cleaned = (text: unknown): string => oneLine(textOf(text));

export function normalizeName(name: unknown): string {
  return cleaned(name)
    .toLowerCase()
    .replace(/[^\p{L}\p{N} ]/gu, '');
}

/** Whether the text contains the name. Spaces, punctuation and capitals make no difference. */
export function mentions(text: string, name: unknown): boolean {
  const squashed = (value: unknown) => normalizeName(value).replaceAll(' ', '');
  return squashed(name).length >= SHORTEST_WORD && squashed(text).includes(squashed(name));
}

/** Whether the text has the name in words of its own: "Sample" doesn't tell of Sam. Not all scripts part their words. */
export function tellsOf(text: string, name: string): boolean {
  const letters = [...normalizeName(name).replaceAll(' ', '')].join('[^\\p{L}\\p{N}]*');
  const inWord = '[\\p{sc=Latin}\\p{sc=Cyrillic}\\p{sc=Greek}\\p{N}]';
  return (
    mentions(text, name) && new RegExp(`(?<!${inWord})${letters}(?!${inWord})`, 'u').test(text.toLowerCase())
  );
}

function wordsOf(text: string): Set<string> {
  const words = text.toLowerCase().split(/[^\p{L}\p{N}]/u);
  return new Set(words.filter((word) => word.length >= SHORTEST_WORD && !STOP.has(word)));
}

/** The share of their words that two texts have in common, from 0 to 1. */
export function similarity(a: string, b: string): number {
  const [first, second] = [wordsOf(a), wordsOf(b)];
  const shared = [...first].filter((word) => second.has(word)).length;
  return shared === 0 ? 0 : shared / (first.size + second.size - shared);
}

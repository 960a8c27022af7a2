import { cutText, LONGEST_TITLE, remembered, textOf } from '@workmosaic/shared';
import { isPageNumber, VIEW } from './documentTitles.ts';
import { AND, COUNTED, NOT_RESPONDING, STATE_WORDS } from './titleWords.ts';

/**
 * A window's title without what comes and goes while the same thing is shown: unread counts, progress, times, sizes and
 * states. Numbers that name something stay, as those of clients, orders and tickets, years and addresses do. A title
 * without anything passing is answered as it is, since stored bindings are keyed by such titles.
 */
export function lastingTitle(title: unknown): string {
  return lastingTitleOf(cutText(textOf(title), LONGEST_TITLE));
}

/** Whenever the pages are told of work without a name, all its titles are asked about again. */
const lastingTitleOf = remembered((title: string): string => {
  const whole = title.replace(MARKS, '').trim();
  const parts = whole.replace(VIEW_NUMBER, '').split(SEPARATOR);
  let lasting = '';
  let onlyCounted = '';
  for (let i = 0; i < parts.length; i += 2) {
    const isFirst = i === 0;
    const piece = withoutPassing(parts[i], isFirst);
    const counted = countedIn(piece);
    // A mail may be called "3 questions". Other counts stand behind what they count, or say that they are of messages.
    if (counted && !(isFirst && !counted.isKnown)) onlyCounted ||= counted.things;
    else if (piece && (isFirst || !isState(piece)))
      lasting += (lasting && parts[i - 1]) + (counted?.things ?? piece);
  }
  return lasting || onlyCounted || whole;
});

/** Whether two titles of one page or window show the same view. */
export function isSameTitle(a: unknown, b: unknown): boolean {
  return lastingTitle(a) === lastingTitle(b);
}

/** What stands in front while there are unsaved changes, news or sound. */
const MARKS = /^(?:[\s●*•▶⏸⏹]|!\s)+/u;
const SEPARATOR = /(\s+[-–—|·•:]\s+)/;
/** Of a second window or screen that shows the same. */
const VIEW_NUMBER = /\s:\s?\d$/;

const CLOCK = String.raw`\p{Nd}{1,2}:[0-5]\p{Nd}(?::[0-5]\p{Nd})?(?:\s?[ap]m)?`;
/** Progress, amounts of data, times, and the size of a window or picture. */
const MEASURE = [
  String.raw`\p{Nd}+(?:[.,]\p{Nd}+)?\s?(?:[%٪％]|[KMGT]?i?B\/s|[KMGT]i?B)`,
  String.raw`[%٪％]\s?\p{Nd}+`,
  String.raw`${CLOCK}(?:\s?\/\s?${CLOCK})?`,
  String.raw`\p{Nd}{2,}\s?[×x]\s?\p{Nd}{2,}`,
  String.raw`\p{Nd}+[\s-]min(?:ut\p{L}*)?`,
].join('|');
/** Within a sentence, as in "Call at 10:30 with Ben", they belong to it. */
const MEASURE_AT_EDGE = new RegExp(
  String.raw`^(?:(?:${MEASURE})(?:\s+|$))+|(?:(?:^|\s+)(?:${MEASURE}))+$`,
  'giu',
);
/** "Plan*", "*Plan" and "Element * | Ben", but not "SELECT * FROM orders". */
const UNSAVED = /^\*|(?<=\S)\*(?=\s)|\*$/g;
const BRACKETS = /\s?([([（【])([^()[\]（）【】]*)[)\]）】]/g;
const MORE = new RegExp(String.raw`,?\s${AND}\p{Lo}*\s(?:[\p{Ll}\p{Lo}]+\s)?(\p{Nd}.*)$`, 'u');

function withoutPassing(piece: string, isFirst: boolean): string {
  const withoutBrackets = (text: string) =>
    text.replace(BRACKETS, (all, opening: string, inside: string, start: number) => {
      const isAtEnd = start > 0 && /^\s*(?:$|[([])/.test(text.slice(start + all.length));
      const isSquare = opening === '[';
      // "Debian [Running]" and "PuTTY (inactive)", but neither "[Contoso] Offer" nor "General (Contoso)".
      const mayBeState = isAtEnd && (isSquare || (!isFirst && /^\p{Ll}/u.test(inside)));
      return (mayBeState && STATE_LIKE.test(inside)) || isPassing(inside.trim(), isSquare) ? '' : all;
    });
  const shown = piece.replace(MEASURE_AT_EDGE, '').replace(UNSAVED, '');
  // One pair of brackets may stand in another.
  const rest = withoutBrackets(withoutBrackets(shown)).replace(MORE, (all, more: string) =>
    countedIn(more) ? '' : all,
  );
  if (rest === piece) return piece;
  // A count stands in front of the mark, as in "(12) ● design".
  return rest.replace(/\s+/g, ' ').replace(MARKS, '').trim();
}

/** "Running" and "En fonction", but not "Contoso Ltd". */
const STATE_LIKE = /^(?!.*\s\p{Lu})[^\p{Nd}@:./\\]+$/u;
/** Never a year, nor with a zero in front. */
const NUMBER = String.raw`(?!0\p{Nd}|(?:19|20)\p{Nd}\p{Nd}(?!\p{Nd}))\p{Nd}`;
const COUNT_IN_ROUND = new RegExp(`^${NUMBER}+$`, 'u');
const COUNT_IN_SQUARE = new RegExp(`^${NUMBER}{1,2}$`, 'u');

/** Such as "3/12", but not the "47/26" of a court or an office. */
function isPortion(text: string): boolean {
  const [, part, whole] = /^(\d+)\s?\/\s?(\d+)$/.exec(text) ?? [];
  return Number(part) <= Number(whole);
}

function isPassing(inside: string, isSquare: boolean): boolean {
  return (
    !/[\p{L}\p{N}]/u.test(inside.replace(MEASURE_AT_EDGE, '')) ||
    /(?:\.{3}|…)$/.test(inside) ||
    NOT_RESPONDING.test(inside) ||
    isPortion(inside) ||
    (isSquare ? COUNT_IN_SQUARE : COUNT_IN_ROUND).test(inside) ||
    countedIn(inside) !== null ||
    isState(inside)
  );
}

function isState(text: string): boolean {
  return (
    STATE_WORDS.has(text.toLowerCase()) ||
    VIEW.test(text) ||
    isPageNumber(text) ||
    /^\p{Nd}+\s\p{Ll}+\s\p{Nd}+$/u.test(text)
  );
}

/** Thousands are set apart in a count, and not in the number of a client or an order. */
const COUNT = new RegExp(
  String.raw`^(\p{Nd}{1,3}(?:[.,'’\s]\p{Nd}{3})+|${NUMBER}+)(\+?)(?:[\s-]|(?=\p{Lo})|$)([^,、]*)`,
  'u',
);
const COUNT_BEHIND = new RegExp(
  String.raw`^([\p{Lo}\s]+)\s?${NUMBER}+\s?[件個个通封則则條条項项개건통]$`,
  'u',
);

/** What a text such as "3 new items" counts. Null for "10001 Northwind" and the like: names begin with a capital. */
function countedIn(text: string): { things: string; isKnown: boolean } | null {
  const behind = COUNT_BEHIND.exec(text)?.[1];
  if (behind) return { things: behind, isKnown: true };
  const [, number, plus, things] = COUNT.exec(text) ?? [];
  if (number === undefined) return null;
  // Blanks also stand in the numbers of telephones.
  const isGrouped = /[.,'’]/.test(number);
  if (things === '') return plus || isGrouped ? { things, isKnown: true } : null;
  const words = things.split(/\s+/);
  const isKnown = words.some((word) => COUNTED.has(word.toLowerCase()) || /\(\p{Ll}+\)$/u.test(word));
  const isPlain = /^\p{Nd}{1,3}$|\s/u.test(number) && words.every((word) => /^[\p{Ll}\p{Lo}]/u.test(word));
  return words.length <= 3 && (isKnown || isGrouped || isPlain) ? { things, isKnown } : null;
}

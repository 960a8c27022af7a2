import type { Member } from './addressSecrets.ts';
import { isMadeId } from './addressText.ts';

/** Host and path of a page for searching, which is named by the words alone. Search engines have theirs at the root. */
const SEARCH_PLACE =
  /^[^/]*\/?$|(?<!re)search|suche|recherche|busca|ricerca|pesquisa|zoeken|\/(find|results|s|sch)(\/|$)/i;

export const isForSearching = (place: string): boolean => SEARCH_PLACE.test(place);

/** Compared with hyphens in place of capitals: `search-text` for `SearchText`. */
const WORDS_NAMES = [
  /(^|[^a-z])(q|query|search|keywords?|jql|_nkw)$/i,
  /^(search[^a-z]?)?text$|search[^a-z]?(term|string|word)s?$/i,
  /^(query-?string|suchbegriff|suchwort|suche|recherche|busqueda|busca|ricerca|pesquisa|zoekterm)$/i,
];

/** These mean something else on other pages. */
const SHORT_WORDS_NAME = /^(k|kw|p|s|ss|term|wd)$/;

/** Whether a member holds the words that somebody searches for. A bare digit or the like is a switch. */
export function isSearch({ name, value }: Member, place: string): boolean {
  if (/^(|\d|true|false)$/.test(value)) return false;
  const apart = name.replace(/([a-z])(?=[A-Z])/g, '$1-');
  if (WORDS_NAMES.some((names) => names.test(apart))) return true;
  const isRoot = /^[^/]*\/?$/.test(place);
  return SHORT_WORDS_NAME.test(name) && !isMadeId(value) && (isRoot ? name === 's' : isForSearching(place));
}

const isLanguage = ({ name, value }: Member): boolean =>
  /^(from|to|sl|tl|(source|target)(_?lang)?)$/.test(name) && /^([a-z]{2}(-[a-z]+)?|auto)$/i.test(value);

/**
 * Tells which members hold what the person writes: a text to send or to share, and what is given to a translator, which
 * is a text beside a language, or any words beside two.
 */
export function writtenIn(place: string, members: readonly Member[]): (member: Member) => boolean {
  const isLetter = /^wa\.me\/|\/(intent|share|sharing|send|compose|create|new|calendar)(\/|$)/.test(place);
  const languages = /search/i.test(place) ? 0 : members.filter(isLanguage).length;
  return (member) => {
    const isText = /text$/i.test(member.name);
    const isTranslated = /translat/i.test(place) || languages + Number(isText) > 1;
    return (isLetter && isText) || (isTranslated && isSearch(member, place));
  };
}

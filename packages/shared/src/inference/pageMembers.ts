import { isForSearching, isSearch, writtenIn } from './addressSearch.ts';
import { isBeforeKey, isBesidePersonal, isNoPlace, isPersonal, type Member } from './addressSecrets.ts';
import { isMadeId, memberOf, namesThing, safeText } from './addressText.ts';

/** An id is never so long, unless it is called one. */
const SESSION_STATE = /^[\w.+=~-]{65,}$/;
/** The instant at which a page was asked for, so that no cache answers. An order can have such a number, too. */
const ASKED_AT = /^(_+|\w|ts|cb|rnd|now|time(stamp)?|(no)?cache\w*)=1[5-9]\d{11}$/i;

/**
 * The members of a query that name the page, as they are written. `place` is its host and path, or its route; `isThing`
 * tells whether that names a thing already.
 */
export function pageMembers(query: string, place: string, isThing: boolean): string {
  const all = query
    .split(/&(?:amp;)?/)
    .filter(Boolean)
    .map((written) => {
      const text = safeMember(written);
      return { text, ...memberOf(text) };
    });
  const isWritten = writtenIn(place, all);
  const isForm = all.some((member) => member.value !== '' && isPersonal(member));
  const mayOpen = place.split('/').some(isBeforeKey);
  const members = all.filter((member) => {
    const { name, value, text } = member;
    if (ASKED_AT.test(text) || isNoPlace(member) || isWritten(member) || (isForm && isBesidePersonal(member)))
      return false;
    if (isMadeId(value) && (mayOpen || isBeforeKey(name))) return false;
    return !SESSION_STATE.test(value) || namesThing(member) || isSearch(member, place);
  });
  return namingPage(members, place, isThing)
    .map(({ text }) => text)
    .join('&');
}

function namingPage<Each extends Member>(members: Each[], place: string, isThing: boolean): Each[] {
  const sorted = members.toSorted(byName);
  if (isThing) return sorted.filter(namesThing);
  const isWords = (member: Each) => isSearch(member, place);
  if (members.some(isWords)) {
    const isNarrowed = (member: Each) =>
      !isMadeId(member.value) && (namesThing(member) || !isForSearching(place));
    return sorted.filter((member) => isWords(member) || isNarrowed(member));
  }
  const idAt = members.findIndex(({ value }) => isMadeId(value));
  if (idAt < 0) return sorted;
  const rest = members.slice(idAt + 1).filter(namesThing);
  return [...members.slice(0, idAt + 1), ...rest.sort(byName)];
}

const byName = (a: Member, b: Member): number => (a.name < b.name ? -1 : Number(a.name > b.name));

function safeMember(text: string): string {
  const valueAt = text.indexOf('=') + 1;
  // Both signs stand for a space in a query.
  return text.slice(0, valueAt) + safeText(text.slice(valueAt).replaceAll('+', '%20'));
}

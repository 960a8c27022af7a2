import { isBeforeKey, isKeyRoute, isNoPlace, type Member, withoutKnownSecrets } from './addressSecrets.ts';

/** Unlike `decodeURIComponent`, this takes any text, also one that isn't encoded rightly. */
export function decode(text: string): string {
  if (!text.includes('%')) return text;
  const value = text.replaceAll('+', '%2B').replaceAll('&', '%26');
  return new URLSearchParams(`=${value}`).get('') ?? text;
}

/** Real addresses are encoded three times at most, but for "%25", which each time adds one more. */
function decodeAll(text: string): string {
  let plain = text;
  for (let times = 0; times < 4 && plain.includes('%'); times++)
    plain = decode(plain.replace(/%(25)+(?=[\da-f]{2})/gi, '%'));
  return plain;
}

export function memberOf(text: string): Member {
  const [name] = text.split('=', 1);
  return { name: decodeAll(name), value: decodeAll(text.slice(name.length + 1)) };
}

const ISSUE_KEY = /^[A-Z][A-Z\d]+-\d+$/;

/** An issue's key, or an id that changes between letters and digits, or their cases, as no words do. */
export function isMadeId(part: string): boolean {
  const text = decode(part);
  if (ISSUE_KEY.test(text)) return true;
  const changes = text.match(/[a-z](?=[A-Z])|[A-Z]{2}(?=[a-z])|[A-Za-z](?=\d)|\d(?=[A-Za-z])/g)?.length ?? 0;
  const isFile = /\.[a-z]\w{1,4}$/i.test(text);
  return text.length >= 8 && changes >= 4 && (text.length >= 20 || changes * 4 > text.length) && !isFile;
}

const isId = ({ name, value }: Member): boolean =>
  /(^|:)(id|ID)$|(_|file-)id$|[a-z]I[dD]$/.test(name) && !/^\d+\./.test(value);

/** Such as `invoiceId=7` or `selectedIssue=ENG-12`, but no remark about the thing, nor where the person came from. */
export function namesThing(member: Member): boolean {
  if (/refer|comment|impression|search/i.test(member.name)) return false;
  return isId(member) || ISSUE_KEY.test(member.value) || /^[\da-f]{32}$/.test(member.value);
}

/** Behind a word for a key, also a short code or a number. */
const isKey = (part: string): boolean => isMadeId(part) || /^(?=.*\d)[a-z\d]{6,}$/i.test(decode(part));

/** Ends a path at the first key that follows a word for one. */
function withoutKey(
  path: string,
  isWord: (part: string) => boolean,
  mayBeKey: (part: string) => boolean,
): string {
  const parts = path.split('/');
  const wordAt = parts.findIndex((part) => isWord(decode(part)));
  const keyAt = parts.findIndex((part, i) => wordAt >= 0 && i > wordAt && mayBeKey(part));
  return keyAt < 0 ? path : parts.slice(0, keyAt).join('/');
}

/** Where a server keeps a session in the path: `/(S(lit3py55t21z5v55vlm25s55))`. */
const SESSION_IN_PATH = /\/\(([A-Z]\([\w-]+\))+\)(?=\/|$)/g;

export const safePath = (path: string): string =>
  withoutKey(path.replace(SESSION_IN_PATH, ''), isBeforeKey, isKey).split('/').map(safeText).join('/');

export const safeRoute = (path: string): string => safePath(withoutKey(path, isKeyRoute, () => true));

/**
 * A member's value or a part of a path, without secrets. It may hold an address itself, encoded any number of times.
 * That one ends where it begins to tell what names no page.
 */
export function safeText(text: string): string {
  const plain = decodeAll(text);
  const [path, ...members] = plain.split(/(?=[?&#;])/);
  const openAt = members.findIndex((member) => member.includes('=') && isNoPlace(memberOf(member.slice(1))));
  const place = openAt < 0 ? plain : path + members.slice(0, openAt).join('');
  const safe = withoutKnownSecrets(withoutKey(place, isBeforeKey, isKey));
  return safe === plain ? text : encodeURIComponent(safe).replace(/%3B/g, ';').replace(/%3D/g, '=');
}

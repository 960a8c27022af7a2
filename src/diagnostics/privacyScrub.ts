import { cutText, isRecord } from '@workmosaic/shared';

/** Captured text, messages and credentials: left out wherever they stand. */
const BLOCKED_FIELDS: ReadonlySet<string> = new Set([
  'surface_text',
  'text',
  'extract',
  'body',
  'access_token',
  'refresh_token',
  'token',
  'api_token',
  'email',
]);

/** Web addresses, or identities that may be one. */
const URL_FIELDS: ReadonlySet<string> = new Set(['url', 'surface_identity', 'from', 'to', 'surfaces']);

/** Paths that only have to tell one file from another. */
const BASENAME_FIELDS: ReadonlySet<string> = new Set(['session', 'agent_session_key', 'file']);

export const STRING_CAP = 300;

/** An error's text may quote a whole request. The log may have cut it inside the value. */
const QUOTED_BLOCKED_FIELD = new RegExp(
  String.raw`"(${[...BLOCKED_FIELDS].join('|')})"\s*:\s*"(?:[^"\\]+|\\.)*"?`,
  'gs',
);

/** The sentence behind a task's name may quote what the person typed, which a report promises never to hold. */
const QUOTATION = /[“"](?:.*[”"]|.*)/s;

/** A folder's name may hold blanks. */
const CODING_SURFACE = /(#(?:agent|file):)([^#"'\r\n\t]+)/g;

const WHOLE_ADDRESS = /^[a-z][a-z0-9+.-]*:\/\/./i;
/** The host may be a number in brackets, which end an address everywhere else. */
const EMBEDDED_ADDRESS = /[a-z][a-z0-9+.-]{0,30}:\/\/(?:[^\s"'<>)\]/]*\[[\da-f:.]+\])?[^\s"'<>)\]]+/gi;

const REPLACEMENTS: readonly (readonly [shape: RegExp, by: string])[] = [
  // Home folders, by the person's name.
  [/\/(Users|home)\/[^/\s"':]+/g, '/$1/[user]'],
  // Where nothing ends the name, the rest of the line goes with it.
  [/[a-z]:\\+Users\\+[^\\"'\r\n\t]+/gi, 'C:\\Users\\[user]'],
  [/\\home\\+[^\\\s"']+/g, '\\home\\[user]'],
  // Coding agents name their folders after a project's path, with hyphens for its separators.
  [/-Users-[\p{L}\p{N}._ ]+/gu, '-Users-[user]'],
  [/-home-[\p{L}\p{N}._]+/gu, '-home-[user]'],
  // The code of a meeting's room is its whole address.
  [/\b(meet:|meet\.google\.com\/)[a-z]{3}-[a-z]{4}-[a-z]{3}\b/gi, '$1[room]'],
  [/\bzoom:\d+/g, 'zoom:[room]'],
  // The parts of a web token, then the code host's credentials.
  [/eyJ[\w-]{10,}/g, '[redacted]'],
  [/\bgh[pousr]_[A-Za-z0-9]{20,}/g, '[redacted]'],
  [/\bgithub_pat_\w{20,}/g, '[redacted]'],
];

/**
 * A copy of a whole diagnostics document that may leave the device: what names tasks, windows, hosts and failures
 * stays; captured text, credentials, full addresses and the person's folders go. Only `tester_text` stays as it is,
 * which the person wrote for those who read the report.
 */
export function scrubBundle(bundle: unknown): unknown {
  if (!isRecord(bundle)) return scrubValue(bundle, '');
  return scrubMembers(bundle, (value, key) => (key === 'tester_text' ? value : scrubValue(value, key)));
}

/** An address as far as its host and the first part of its path. What can't be parsed comes back as it is. */
export function reduceUrl(address: string): string {
  return reduceAddress(address) ?? address;
}

function reduceAddress(address: string): string | null {
  let url: URL;
  try {
    url = new URL(address);
  } catch {
    return null;
  }
  const { origin, protocol, host, pathname } = url;
  if (host === '') return '[url]';
  const site = origin === 'null' ? `${protocol}//${host}` : origin;
  return `${site}/${pathname.split('/').find(Boolean) ?? ''}`;
}

function scrubValue(value: unknown, key: string): unknown {
  if (typeof value === 'string') return scrubString(value, key);
  if (Array.isArray(value)) return value.map((item) => scrubValue(item, key));
  return isRecord(value) ? scrubMembers(value, scrubValue) : value;
}

function scrubMembers(
  members: Record<string, unknown>,
  scrub: (value: unknown, key: string) => unknown,
): Record<string, unknown> {
  const kept = Object.entries(members).filter(([key]) => !BLOCKED_FIELDS.has(key));
  return Object.fromEntries(kept.map(([key, value]) => [key, scrub(value, key)]));
}

/** Each step works on what the one before left. The cut comes last, or it would hide half a secret from them. */
function scrubString(text: string, key: string): string {
  let scrubbed = BASENAME_FIELDS.has(key) ? basenameOf(text) : text;
  if (key === 'evidence') scrubbed = scrubbed.replace(QUOTATION, '“[redacted]”');
  scrubbed = scrubbed
    .replace(QUOTED_BLOCKED_FIELD, '"$1":"[redacted]"')
    .replace(CODING_SURFACE, (_match, tag: string, path: string) => tag + basenameOf(path));
  if (URL_FIELDS.has(key) && WHOLE_ADDRESS.test(scrubbed)) scrubbed = hideAddress(scrubbed);
  scrubbed = scrubbed.replace(EMBEDDED_ADDRESS, hideAddress);
  for (const [shape, by] of REPLACEMENTS) scrubbed = scrubbed.replace(shape, by);
  return cutText(scrubbed, STRING_CAP);
}

/** A broken address is quoted in the very error that it caused, and can't be reduced. */
function hideAddress(address: string): string {
  return reduceAddress(address) ?? '[url]';
}

function basenameOf(path: string): string {
  return path.split(/[/\\]/).findLast(Boolean) ?? '';
}

import { createHash } from 'node:crypto';
import { isRecord } from '@workmosaic/shared';

export const SKEL_DEPTH_MAX = 6;
export const SKEL_KEY_CAP = 24;
export const SKEL_ARRAY_CAP = 3;
export const SKEL_MAX_CHARS = 4096;

/** The only members whose values a skeleton may show. */
export const ENUM_PATHS: ReadonlySet<string> = new Set([
  ...['type', 'subtype', 'role', 'promptSource', 'userType', 'entrypoint', 'origin.kind', 'version'],
  ...['message.role', 'payload.role', 'payload.cli_version', 'payload.type'],
  ...['message.content[].type', 'payload.content[].type', 'content[].type'],
]);

export const ENUM_VALUE = /^[\w.:-]{1,40}$/;
/** Agents key objects by the paths of files too, and one at the top of a project is a mere name with a dot. */
const PLAIN_KEY = /^[\w$-]{1,40}$/;
const LENGTH_BUCKETS = [
  ['0', 0],
  ['s', 16],
  ['m', 128],
  ['l', 1024],
] as const;

const TOKENS = [
  /…(?:\+\d+)?/y,
  /(?:key\?\d*|[\w$.-]{1,40}):/y,
  /str<(?:[0sml]|xl)>|bool:(?:true|false)|num|null|[{}[\],|]/y,
  /enum:[\w.:-]{1,40}/y,
];

/** The keys and types of a record without any of its content, such as `{content:str<s>,role:enum:user}`. */
export function skeleton(value: unknown, path = '', depth = 0): string {
  if (typeof value === 'boolean') return `bool:${value}`;
  if (typeof value === 'number') return 'num';
  if (typeof value === 'string') {
    if (ENUM_PATHS.has(path) && ENUM_VALUE.test(value)) return `enum:${value}`;
    return `str<${LENGTH_BUCKETS.find(([, longest]) => value.length <= longest)?.[0] ?? 'xl'}>`;
  }
  if (!isRecord(value) && !Array.isArray(value)) return 'null';
  if (depth >= SKEL_DEPTH_MAX) return '…';
  return Array.isArray(value) ? listSkeleton(value, path, depth) : objectSkeleton(value, path, depth);
}

function listSkeleton(list: readonly unknown[], path: string, depth: number): string {
  const shapes = new Set<string>();
  for (const element of list) {
    shapes.add(skeleton(element, `${path}[]`, depth + 1));
    if (shapes.size > SKEL_ARRAY_CAP) return `[${[...shapes].slice(0, SKEL_ARRAY_CAP).join('|')}|…]`;
  }
  return `[${[...shapes].join('|')}]`;
}

function objectSkeleton(object: Record<string, unknown>, path: string, depth: number): string {
  const keys = Object.keys(object).sort();
  let hidden = 0;
  const entries = keys.slice(0, SKEL_KEY_CAP).map((key) => {
    const shown = PLAIN_KEY.test(key) ? key : `key?${++hidden > 1 ? hidden : ''}`;
    return `${shown}:${skeleton(object[key], path ? `${path}.${key}` : key, depth + 1)}`;
  });
  if (keys.length > SKEL_KEY_CAP) entries.push(`…+${keys.length - SKEL_KEY_CAP}`);
  return `{${entries.join(',')}}`;
}

export function skeletonHash(text: string): string {
  return createHash('sha1').update(text).digest('hex').slice(0, 10);
}

/** Lets whoever receives a skeleton make sure that it holds nothing but the tokens of one. */
export function isGrammarString(text: unknown): boolean {
  if (typeof text !== 'string' || text === '' || text.length > SKEL_MAX_CHARS) return false;
  for (let at = 0; at < text.length; ) {
    const lengths = TOKENS.map((token) => {
      token.lastIndex = at;
      return token.exec(text)?.[0].length ?? 0;
    });
    // The longest tells a key named "enum" from an enum's value.
    const longest = Math.max(...lengths);
    if (longest === 0) return false;
    at += longest;
  }
  return true;
}

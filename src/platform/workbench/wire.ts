/**
 * Text form of the values that cross between the program and its pages. Plain data stays plain JSON; what JSON
 * loses (byte arrays, dates, `undefined`, …) travels as an object whose only marked member names its kind.
 */
const MARK = '$wire';

type Marked = { [MARK]: string; value?: unknown };

const marked = (kind: string, value?: unknown): Marked => ({ [MARK]: kind, value });

export function encode(value: unknown): string {
  return JSON.stringify(pack(value));
}

export function decode(text: string): unknown {
  return unpack(JSON.parse(text));
}

function pack(value: unknown): unknown {
  switch (typeof value) {
    case 'undefined':
      return marked('undefined');
    case 'number':
      return Number.isFinite(value) ? value : marked('number', String(value));
    case 'bigint':
      return marked('bigint', String(value));
    case 'function':
    case 'symbol':
      throw new TypeError(`A ${typeof value} cannot cross between the program and its pages`);
    case 'object':
      return value === null ? null : packObject(value);
    default:
      return value;
  }
}

function packObject(value: object): unknown {
  if (Array.isArray(value)) return value.map(pack);
  if (value instanceof Date) return marked('date', value.getTime());
  if (value instanceof Error) return marked('error', { name: value.name, message: value.message });
  if (value instanceof Map) return marked('map', [...value].map(pack));
  if (value instanceof Set) return marked('set', [...value].map(pack));
  if (value instanceof ArrayBuffer) return marked('bytes', toBase64(new Uint8Array(value)));
  if (ArrayBuffer.isView(value)) {
    return marked('bytes', toBase64(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)));
  }
  const entries = Object.entries(value).map(([key, member]) => [key, pack(member)] as const);
  return MARK in value ? marked('object', entries) : Object.fromEntries(entries);
}

function unpack(value: unknown): unknown {
  if (value === null || typeof value !== 'object') return value;
  if (Array.isArray(value)) {
    for (let i = 0; i < value.length; i++) value[i] = unpack(value[i]);
    return value;
  }
  if (MARK in value) return unpackMarked(value as Marked);
  const members = value as Record<string, unknown>;
  for (const key of Object.keys(members)) {
    const member = members[key];
    if (member !== null && typeof member === 'object') members[key] = unpack(member);
  }
  return members;
}

function unpackMarked({ [MARK]: kind, value }: Marked): unknown {
  switch (kind) {
    case 'number':
      return Number(value);
    case 'bigint':
      return BigInt(value as string);
    case 'date':
      return new Date(value as number);
    case 'error': {
      const { name, message } = value as { name: string; message: string };
      return Object.assign(new Error(message), { name });
    }
    case 'map':
      return new Map(unpack(value) as [unknown, unknown][]);
    case 'set':
      return new Set(unpack(value) as unknown[]);
    case 'bytes':
      return fromBase64(value as string);
    case 'object':
      return Object.fromEntries(unpack(value) as [string, unknown][]);
    default:
      return undefined;
  }
}

/** Runs in pages and in the program, so it uses only what both have; the pieces keep the call stack small. */
function toBase64(bytes: Uint8Array): string {
  const pieces: string[] = [];
  for (let at = 0; at < bytes.length; at += 0x8000) {
    pieces.push(String.fromCharCode(...bytes.subarray(at, at + 0x8000)));
  }
  return btoa(pieces.join(''));
}

function fromBase64(text: string): Uint8Array {
  const binary = atob(text);
  const bytes = new Uint8Array(binary.length);
  for (let i = 0; i < binary.length; i++) bytes[i] = binary.charCodeAt(i);
  return bytes;
}

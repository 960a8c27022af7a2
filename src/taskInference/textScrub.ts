export const REDACTED = '‹redacted›';

type Redaction = (text: string) => string;

const replacing =
  (shape: RegExp): Redaction =>
  (text) =>
    text.replace(shape, REDACTED);

/** A quoted value up to the same quote on its line; escaped quotes belong to the value. */
const QUOTED = String.raw`"(?:\\.|[^"\\\r\n])+"|'(?:\\.|[^'\\\r\n])+'`;

const UPPER_CASE_SECRETS = 'KEY|SECRET|TOKEN|PASSWORD|PASSWD|PWD|CREDENTIAL|AUTH';
const SECRET_PREFIXES = 'SECRET|TOKEN|PASSWORD|PASSWD|PWD|CREDENTIAL';
const SECRET_KEYS = 'api[_-]?key|secret|token|password|passwd|access[_-]?token|client[_-]?secret';

/**
 * The shapes of secrets, in the order in which they are replaced: whole key blocks before anything inside them, the
 * vendors' own forms before the long runs that they also are. Each takes linear time on any text: no two attempts at
 * a match walk the same stretch.
 */
const REDACTIONS: readonly Redaction[] = [
  redactKeyBlocks,
  replacing(/\bAKIA[0-9A-Z]{16}\b/g),
  replacing(/\bAIza[\w-]{35}\b/g),
  replacing(/\bxox[abprs]-[0-9A-Za-z-]{10,}\b/g),
  replacing(/\bgh[oprsu]_[0-9A-Za-z]{30,}\b/g),
  // JSON web tokens. Anchored at the start of a run, since a run may hold any number of tokens' beginnings.
  (text) =>
    text.replace(
      /(?<![\w-])((?:(?!\beyJ)[\w-])*)\beyJ[\w-]+\.[\w-]+\.[\w-]*\w/g,
      (_match, before) => before + REDACTED,
    ),
  replacing(/\bBearer\s+[\w.~+/-]+=*/gi),
  // Upper-case settings such as DB_PASSWORD=… and TOKEN_PROD=…, name included.
  replacing(
    new RegExp(
      String.raw`\b(?=(?:${SECRET_PREFIXES})_|[A-Z][A-Z0-9_]*?(?:${UPPER_CASE_SECRETS}))[A-Z][A-Z0-9_]*\s*=\s*(?:(?:${QUOTED})\S*|\S+)`,
      'g',
    ),
  ),
  // Keys and values such as password: "…", also where the key stands in quotes of its own.
  replacing(
    new RegExp(String.raw`\b(?:${SECRET_KEYS})\b["']?\s*[=:]\s*(?:${QUOTED}|["']?[^\s"']+["']?)`, 'gi'),
  ),
  replacing(/\b[0-9a-fA-F]{32,}\b/g),
  replacing(/(?<![A-Za-z0-9+/=])[A-Za-z0-9+/]{40,}={0,2}(?![A-Za-z0-9+/=])/g),
];

/**
 * Replaces everything shaped like a secret. The last step of every text that may leave the device; since the mark can
 * be longer than what it replaces, cut to a length afterwards, never before.
 */
export function scrub(text: string): string;
export function scrub<T>(value: T): T;
export function scrub(text: unknown): unknown {
  if (typeof text !== 'string' || text === '') return text;
  return REDACTIONS.reduce((scrubbed, redact) => redact(scrubbed), text);
}

/** Each begin mark goes with the nearest end mark after it; without one, no later begin mark has one either. */
function redactKeyBlocks(text: string): string {
  const begin = /-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----/g;
  const end = /-----END [A-Z0-9 ]*PRIVATE KEY-----/g;
  let scrubbed = '';
  let copiedTo = 0;
  for (let opening = begin.exec(text); opening; opening = begin.exec(text)) {
    end.lastIndex = begin.lastIndex;
    if (!end.exec(text)) break;
    scrubbed += text.slice(copiedTo, opening.index) + REDACTED;
    copiedTo = end.lastIndex;
    begin.lastIndex = copiedTo;
  }
  return scrubbed + text.slice(copiedTo);
}

export const REDACTED = '‹redacted›';

type Mark = (secret: string) => string;
type Redaction = (text: string, mark: Mark) => string;

const replacing =
  (shape: RegExp): Redaction =>
  (text, mark) =>
    text.replace(shape, mark);

/** A quoted value up to the same quote on its line; escaped quotes belong to the value. */
const QUOTED = String.raw`"(?:\\.|[^"\\\r\n])+"|'(?:\\.|[^'\\\r\n])+'|“[^“”\r\n]+”`;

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
  replacing(/\b(?:github_pat_\w{20,}|(?:hf|npm|[rs]k_live|[rs]k_test)_[0-9A-Za-z]{16,})/g),
  replacing(/\bglpat-[\w-]{16,}(?:\.[\w-]+)*/g),
  // Hyphenated words can begin so too. A key has digits among its letters, or a stretch longer than a word.
  replacing(
    /\bsk-(?:admin|ant|or|proj|svcacct)-(?=[\w-]{0,60}?(?:[A-Za-z]\d|\d[A-Za-z]|[0-9A-Za-z]{16}))[\w-]{16,}/g,
  ),
  // The password of an address. Digits may also be its port.
  (text, mark) =>
    text.replace(
      /(:\/\/[^\s/:@]*:)(?!\d{1,5}[?#,;)])([^\s/"'<>]+)(?=@)/g,
      (_match, before, password) => before + mark(password),
    ),
  // JSON web tokens. Anchored at the start of a run, since a run may hold any number of tokens' beginnings.
  (text, mark) =>
    text.replace(
      /(?<![\w-])((?:(?!\beyJ)[\w-])*)(\beyJ[\w-]+\.[\w-]+\.[\w-]*\w)/g,
      (_match, before, token) => before + mark(token),
    ),
  replacing(/\bBearer\s+[\w.~+/-]+=*/gi),
  (text, mark) =>
    text.replace(
      /(\bAuthorization["']?\s*[=:]\s*["']?)(Basic\s+[\w+/-]+=*)/gi,
      (_match, before, credential) => before + mark(credential),
    ),
  // Upper-case settings such as DB_PASSWORD=… and TOKEN_PROD=…, name included.
  replacing(
    new RegExp(
      String.raw`\b(?=(?:${SECRET_PREFIXES})_|[A-Z][A-Z0-9_]*?(?:${UPPER_CASE_SECRETS}))[A-Z][A-Z0-9_]*\s*=\s*(?:(?:${QUOTED})\S*|\S+)`,
      'g',
    ),
  ),
  // Keys and values such as password: "…", also where the key stands in quotes of its own.
  replacing(
    new RegExp(
      String.raw`\b(?:${SECRET_KEYS})\b["'”\x60]?\s*(?:[=:]=|=>|[=:])\s*(?:${QUOTED}|["']?[^\s"']+["']?)`,
      'gi',
    ),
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
  return typeof text === 'string' ? redact(text, () => REDACTED) : text;
}

/** Hides secrets in each part of a path on its own: as a whole, a long path looks like a key. */
export function scrubPath(path: string): string {
  return path
    .split('/')
    .map((name) => scrub(name))
    .join('/');
}

/** How many lines may lie between a secret's name and its value, such as empty lines and labels. */
const LINES_AROUND = 3;

/**
 * The lines from one index to another, without the secrets that a line alone doesn't show: a value whose name stands
 * on the line before, the end of a key block. `leadOf` tells what stands in front of a line's own text, as a sender
 * does. What lies on one line, lead included, is left to `scrub`.
 */
export function scrubLines(
  lines: readonly string[],
  from = 0,
  to = lines.length,
  leadOf: (line: string) => string | null = () => null,
): string[] {
  const first = Math.max(0, from - LINES_AROUND);
  const around = lines.slice(first, to + LINES_AROUND).map((line) => {
    const lead = leadOf(line) ?? '';
    return { lead, body: line.slice(lead.length) };
  });
  const markEachLine: Mark = (secret) => secret.replace(/\S(?:.*\S)?/g, REDACTED);
  const rest = redact(around.map(({ body }) => body).join('\n'), markEachLine).split('\n');
  let end = 0;
  const scrubbed = around.map(({ lead, body }) => {
    const start = end;
    end += body.split('\n').length;
    return lead + rest.slice(start, end).join('\n');
  });
  return scrubbed.slice(from - first, to - first);
}

function redact(text: string, mark: Mark): string {
  return REDACTIONS.reduce((scrubbed, redaction) => redaction(scrubbed, mark), text);
}

/**
 * Each begin mark goes with the nearest end mark after it; without one, no later begin mark has one either. Of a block
 * that is only partly there, what is left of its body goes.
 */
function redactKeyBlocks(text: string, mark: Mark): string {
  const begin = /-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----/g;
  const end = /-----END [A-Z0-9 ]*PRIVATE KEY-----/g;
  let scrubbed = '';
  let copiedTo = 0;
  for (let opening = begin.exec(text); opening; opening = begin.exec(text)) {
    end.lastIndex = begin.lastIndex;
    if (!end.exec(text)) break;
    scrubbed += text.slice(copiedTo, opening.index) + mark(text.slice(opening.index, end.lastIndex));
    copiedTo = end.lastIndex;
    begin.lastIndex = copiedTo;
  }
  return (scrubbed + text.slice(copiedTo))
    .replace(/(?<![\w+/=])[\w+/=]+\s*-----END [A-Z0-9 ]*PRIVATE KEY-----/g, mark)
    .replace(/-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----(?:\s+[A-Za-z0-9+/]{16,}=*(?!\S))+/g, mark);
}

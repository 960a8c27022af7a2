import { dayKeyInZone, isRecord, orElse, parseJson } from '@workmosaic/shared';
import { type SqliteDatabase, sqliteEngine } from '../../storage/index.ts';
import { resolveTimezone } from '../../utils/dayInTz.ts';
import { readStoredFileSync, textIn } from '../../utils/storedFile.ts';
import { refusal } from './toolReply.ts';

const BUSY_TIMEOUT_MS = 5000;
const UNREADABLE = 'The settings of Workmosaic cannot be read right now. Ask again in a moment.';
const NO_ENGINE =
  'Workmosaic cannot read its history: SQLite does not load in this installation. Install Workmosaic again; its file blocking.log names the reason.';

export interface ToolSources {
  userDataDir: string;
  settingsFile: string;
  now: () => number;
}

/** The present moment of one tool call, in the time zone of the person who asks. */
export interface Moment {
  nowMs: number;
  tz: string;
  today: string;
}

/** Read again at every tool call, so that a change of account, time zone or consent takes effect at once. */
export function readSettingsFile({ settingsFile, now }: ToolSources) {
  const file = orElse(() => readStoredFileSync(settingsFile), undefined);
  if (file === undefined) throw refusal(UNREADABLE);
  const stored = parseJson(file && textIn(file));
  const { timezone, last_user_id, read_git_history } = isRecord(stored)
    ? stored
    : ({} as Record<string, unknown>);
  const tz = resolveTimezone({ timezone });
  const nowMs = now();
  return {
    moment: { nowMs, tz, today: dayKeyInZone(nowMs, tz) } satisfies Moment,
    lastUserId: typeof last_user_id === 'string' && last_user_id !== '' ? last_user_id : null,
    readsGit: read_git_history === true,
  };
}

/** Null where the file isn't there or doesn't open. */
export function openReadOnly(file: string): SqliteDatabase | null {
  const Database = sqliteEngine();
  if (!Database) throw refusal(NO_ENGINE);
  return orElse(() => new Database(file, { readonly: true, timeout: BUSY_TIMEOUT_MS }), null);
}

export function selectRows<Row>(db: SqliteDatabase, sql: string, values: object = {}): Row[] {
  return db.prepare(sql).all(values) as Row[];
}

/** The first column of every row. */
export function selectValues(db: SqliteDatabase, sql: string, values: object = {}): string[] {
  return db.prepare(sql).pluck().all(values) as string[];
}

/**
 * Empty for a table that isn't there. A file from an older version may lack columns or tables: the program adds them
 * when it opens the file, but the tools only read.
 */
export function columnsOf(db: SqliteDatabase, table: string): string[] {
  return orElse(() => selectValues(db, 'SELECT name FROM pragma_table_info(@table)', { table }), []);
}

const escapeLike = (text: string) => text.replace(/[\\%_]/g, '\\$&');

/** `LIKE` ignores the case of English letters only. In other languages, this is how a text may be written. */
function caseForms(text: string): string[] {
  if (!/\P{ASCII}/u.test(text)) return [text];
  const lower = text.toLowerCase();
  const [sentence, heading] = [/\p{L}/u, /(?<!\p{L})\p{L}/gu].map((letter) =>
    lower.replace(letter, (found) => found.toUpperCase()),
  );
  return [text, lower, text.toUpperCase(), sentence, heading];
}

/** An SQL condition that one of the columns contains one of the texts in any case, and the values for its `names`. */
export function contains(columns: readonly string[], texts: readonly string[], names = 'text') {
  const forms = [...new Set(texts.flatMap(caseForms))];
  const clauses = columns.flatMap((column) =>
    forms.map((_, at) => `${column} LIKE @${names}${at} ESCAPE '\\'`),
  );
  return {
    condition: `(${clauses.join(' OR ')})`,
    patterns: Object.fromEntries(forms.map((form, at) => [names + at, `%${escapeLike(form)}%`])),
  };
}

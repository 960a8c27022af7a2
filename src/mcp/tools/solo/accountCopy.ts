import { MOSTLY_POOL_PREFIX, orElse } from '@workmosaic/shared';
import type BetterSqlite3 from 'better-sqlite3';
import { type SqliteDatabase, sqliteEngine } from '../../../storage/index.ts';
import type { ListedTicket } from '../../../workItems/index.ts';
import { columnsOf } from '../sources.ts';
import { defineSendable } from './doneTexts.ts';
import type { SoloCall } from './soloStores.ts';

/**
 * What a client's statement runs on: a database in memory with one account's rows and nothing else. Views over the
 * stores would not protect the other accounts, since a statement can name the tables behind a view.
 */
export class AccountCopy {
  #db: SqliteDatabase | null = null;
  #sourceState = '';

  /** Copies the rows again only when the account, its consent or its stores have changed. */
  databaseFor(call: SoloCall): SqliteDatabase {
    const items = call.readWorkItems();
    const versions = [call.db, call.outcomes()].map((db) =>
      orElse(() => db?.pragma('data_version', { simple: true }), null),
    );
    const sourceState = JSON.stringify([call.userId, call.readsGit, versions, items]);
    if (this.#db && sourceState === this.#sourceState) return this.#db;
    this.close();
    this.#db = copyAccount(call, items);
    this.#sourceState = sourceState;
    return this.#db;
  }

  close(): void {
    this.#db?.close();
    this.#db = null;
  }
}

/** As `shownTitle` tells it. */
const SHOWN_TITLE = `iif(title GLOB '${MOSTLY_POOL_PREFIX}*', substr(title, ${MOSTLY_POOL_PREFIX.length + 1}), title)`;

/** The database is read-only, and so is every file attached to it. Only its temporary tables can be written. */
function openEmptyDatabase(): SqliteDatabase {
  const Database = sqliteEngine() as typeof BetterSqlite3;
  const blank = new Database(':memory:');
  blank.pragma('user_version = 1');
  const db = new Database(blank.serialize(), { readonly: true });
  blank.close();
  db.pragma('temp_store = MEMORY');
  return db;
}

function copyAccount(call: SoloCall, items: readonly ListedTicket[]): SqliteDatabase {
  const db = openEmptyDatabase();
  const copy = (
    from: SqliteDatabase,
    table: string,
    columns: string,
    { owner = 'user_id', condition = 'true' } = {},
  ) => {
    db.prepare('ATTACH ? AS store').run(from.name);
    try {
      // The plus has SQLite read the file from front to back, which is far quicker than by an index.
      const rows = `SELECT ${columns} FROM store.${table} WHERE +${owner} = ? AND ${condition}`;
      db.prepare(`CREATE TEMP TABLE ${table} AS ${rows}`).run(call.userId);
    } finally {
      db.exec('DETACH store');
    }
  };
  const copyIfThere = (...what: Parameters<typeof copy>) =>
    orElse(() => {
      copy(...what);
      return true;
    }, false);

  try {
    const seconds = columnsOf(call.db, 'task_events').includes('active_seconds') ? 'active_seconds,' : '';
    copy(
      call.db,
      'task_events',
      `occurred_at, ${SHOWN_TITLE} AS title, duration_minutes, ${seconds} source, inference_window, session_id, local_date, surfaces,
        evidence, settled, description, activity`,
    );
    db.exec('CREATE INDEX temp.task_events_by_day ON task_events (local_date)');
    defineSendable(db, call);
    const entries = 'local_date, thread_label, kind, title, sendable(evidence) AS evidence';
    copyIfThere(call.db, 'done_entries', entries, { condition: 'sendable(evidence) IS NOT NULL' });
    const links = 'group_key AS session_id, local_date, item_ref, item_key, item_url, source, state, set_at';
    if (copyIfThere(call.db, 'work_item_links', links, { owner: 'scope_user_id' }))
      orElse(() => addTickets(db, items), undefined);
    const outcomes = call.outcomes();
    const pushes = `owner, repo, ref, head, commits, pushed_at, observed_coding_seconds, unjudged_seconds,
      bracket_from, bracket_to, local_date`;
    if (outcomes) copyIfThere(outcomes, 'work_outcomes', pushes);
    // A store that couldn't be detached would let the client's statement read every account in it.
    if ((db.pragma('database_list') as { file: string }[]).some(({ file }) => file))
      throw new Error('the store is busy');
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

function addTickets(db: SqliteDatabase, items: readonly ListedTicket[]): void {
  db.exec(`CREATE TEMP TABLE work_items (
    item_ref TEXT PRIMARY KEY, source TEXT, key TEXT, url TEXT, title TEXT, digest TEXT, status TEXT, status_cat TEXT,
    assignee TEXT, parent_key TEXT, updated_at INTEGER, resolved_at INTEGER)`);
  const insert = db.prepare('INSERT OR REPLACE INTO work_items VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)');
  for (const item of items) {
    const { ref, source, key, url, title, digest, status, status_cat, parent_key, updated_at, resolved_at } =
      item;
    insert.run(
      ref,
      source,
      key,
      url,
      title,
      digest,
      status,
      status_cat,
      item.assignee?.name,
      parent_key,
      updated_at,
      resolved_at,
    );
  }
}

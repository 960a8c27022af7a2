import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { orElse } from '@workmosaic/shared';
import { OUTCOME_STORE_FILE } from '../../../outcomes/index.ts';
import { TASK_EVENTS_FILE } from '../../../stats/index.ts';
import type { SqliteDatabase } from '../../../storage/index.ts';
import { createWorkItemStore, type ListedTicket } from '../../../workItems/index.ts';
import { type Moment, openReadOnly, readSettingsFile, selectValues, type ToolSources } from '../sources.ts';
import { EarlyReply, refusal } from '../toolReply.ts';
import { defineSendable } from './doneTexts.ts';

const NO_DATA =
  'No timeline data yet. Open the Workmosaic app and use your machine for a while, then ask again.';
const UNREADABLE = 'The timeline of Workmosaic cannot be read right now. Ask again in a moment.';

/** What one tool call reads: whose rows, and from which stores. */
export interface SoloCall extends Moment {
  userId: string;
  db: SqliteDatabase;
  readsGit: boolean;
  /** Null unless the person shares their git history, even if pushes were stored while they did. */
  outcomes(): SqliteDatabase | null;
  readWorkItems(): ListedTicket[];
}

/** The person's own stores. A file that isn't there yet is looked for again by the next call. */
export class SoloStores {
  readonly #sources: ToolSources;
  readonly #handles = new Map<string, SqliteDatabase>();

  constructor(sources: ToolSources) {
    this.#sources = sources;
  }

  /** Throws an `EarlyReply` while the account has no timeline. */
  resolveContext(): SoloCall {
    const { moment, lastUserId, readsGit } = readSettingsFile(this.#sources);
    const db = this.#open(TASK_EVENTS_FILE);
    const userId = db && orElse(() => accountWithRows(db, lastUserId), null);
    if (userId === null && existsSync(join(this.#sources.userDataDir, TASK_EVENTS_FILE))) {
      this.close();
      throw refusal(UNREADABLE);
    }
    if (!db || !userId) throw new EarlyReply({ text: NO_DATA });
    defineSendable(db, { readsGit });
    return {
      ...moment,
      userId,
      db,
      readsGit,
      outcomes: () => (readsGit ? this.#open(OUTCOME_STORE_FILE) : null),
      readWorkItems: () => orElse(() => createWorkItemStore(this.#sources.userDataDir).listItems(userId), []),
    };
  }

  close(): void {
    for (const db of this.#handles.values()) orElse(() => db.close(), null);
    this.#handles.clear();
  }

  #open(file: string): SqliteDatabase | null {
    const db = this.#handles.get(file) ?? openReadOnly(join(this.#sources.userDataDir, file));
    if (db) this.#handles.set(file, db);
    return db;
  }
}

function accountWithRows(db: SqliteDatabase, userId: string | null): string | undefined {
  const which = userId === null ? 'ORDER BY occurred_at DESC' : 'WHERE user_id = @userId';
  return selectValues(db, `SELECT user_id FROM task_events ${which} LIMIT 1`, { userId })[0];
}

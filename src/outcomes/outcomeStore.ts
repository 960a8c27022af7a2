import { join } from 'node:path';
import { failed } from '@workmosaic/shared';
import {
  type CheckpointResult,
  type SqliteEngine,
  StoreFile,
  type StoreHealth,
  sqliteEngine,
  type WriteResult,
} from '../storage/index.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import {
  bracketOf,
  hydrate,
  type Measurement,
  OUTCOME_STORE_FILE,
  type OutcomeRecord,
  type OutcomeRow,
} from './outcomeRecord.ts';

// The key begins with the account: people who share a machine may have pushed from the same repositories.
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS work_outcomes (
    user_id TEXT NOT NULL DEFAULT '',
    type TEXT NOT NULL DEFAULT 'push',
    provider TEXT,
    owner TEXT,
    repo TEXT NOT NULL,
    ref TEXT NOT NULL,
    head TEXT NOT NULL,
    commits TEXT NOT NULL,
    pushed_at INTEGER NOT NULL,
    change_id TEXT,
    state TEXT NOT NULL DEFAULT 'pushed',
    observed_coding_seconds INTEGER CHECK (observed_coding_seconds IS NULL OR observed_coding_seconds > 0),
    unjudged_seconds INTEGER NOT NULL DEFAULT 0,
    bracket_from INTEGER,
    bracket_to INTEGER,
    local_date TEXT NOT NULL,
    captured_at INTEGER NOT NULL,
    PRIMARY KEY (user_id, repo, ref, head)
  );
  CREATE INDEX IF NOT EXISTS work_outcomes_date_idx ON work_outcomes (user_id, local_date);
  CREATE INDEX IF NOT EXISTS work_outcomes_pushed_idx ON work_outcomes (user_id, pushed_at DESC);`;

const STATEMENTS = {
  // A push that is written again keeps its first facts, and its measurement unless there is a new one.
  upsert: `
    INSERT INTO work_outcomes (
      user_id, type, provider, owner, repo, ref, head, commits, pushed_at, change_id, state,
      observed_coding_seconds, unjudged_seconds, bracket_from, bracket_to, local_date, captured_at
    ) VALUES (
      @user_id, @type, @provider, @owner, @repo, @ref, @head, @commits, @pushed_at, @change_id, @state,
      @observed_coding_seconds, @unjudged_seconds, @bracket_from, @bracket_to, @local_date, @captured_at
    ) ON CONFLICT (user_id, repo, ref, head) DO UPDATE SET
      change_id = excluded.change_id,
      state = excluded.state,
      observed_coding_seconds =
        IIF(excluded.bracket_from IS NULL, observed_coding_seconds, excluded.observed_coding_seconds),
      unjudged_seconds = IIF(excluded.bracket_from IS NULL, unjudged_seconds, excluded.unjudged_seconds),
      bracket_from = COALESCE(excluded.bracket_from, bracket_from),
      bracket_to = COALESCE(excluded.bracket_to, bracket_to)`,
  range:
    'SELECT * FROM work_outcomes WHERE user_id = ? AND local_date BETWEEN ? AND ? ORDER BY pushed_at DESC',
  since: 'SELECT * FROM work_outcomes WHERE user_id = ? AND pushed_at > ? ORDER BY pushed_at DESC',
  pushes: `
    SELECT user_id, repo, ref, head, pushed_at, local_date, observed_coding_seconds, unjudged_seconds, bracket_from,
      bracket_to
    FROM work_outcomes WHERE user_id = ?`,
  latest: 'SELECT COALESCE(MAX(pushed_at), 0) FROM work_outcomes WHERE user_id = ? AND repo = ?',
};

export type NewOutcome = Pick<OutcomeRecord, 'repo' | 'ref' | 'head' | 'pushed_at' | 'local_date'> &
  Partial<OutcomeRecord> & { captured_at?: number };

/** A push as it is stored, without its commits. */
export type StoredPush = Measurement &
  Pick<OutcomeRecord, 'user_id' | 'repo' | 'ref' | 'head' | 'pushed_at' | 'local_date'>;

export interface OutcomeStoreOptions {
  userDataDir?: string;
  fileName?: string;
  engine?: SqliteEngine | null;
}

type Account = string | null | undefined;

/** The record of past pushes. Git is only their source: its reflogs expire, and are empty in a fresh clone. */
export class OutcomeStore {
  readonly #file: StoreFile<keyof typeof STATEMENTS>;

  constructor({
    userDataDir = process.cwd(),
    fileName = OUTCOME_STORE_FILE,
    engine = sqliteEngine(),
  }: OutcomeStoreOptions = {}) {
    this.#file = new StoreFile({
      prefix: 'OutcomeStore',
      slug: 'outcome_store',
      engine,
      migrate: (db) => db.exec(SCHEMA),
      statements: STATEMENTS,
    });
    this.#file.open(join(userDataDir, fileName));
  }

  get available(): boolean {
    return this.#file.db !== null;
  }

  /** Resolves once the check is over that a large file needs after a process that was killed. */
  opened(): Promise<void> {
    return this.#file.opened();
  }

  health(): StoreHealth {
    return this.#file.health();
  }

  upsert(record: NewOutcome): WriteResult {
    if (!this.available) return failed('degraded');
    const observed = record.observed_coding_seconds ?? null;
    if (observed !== null && !(observed > 0))
      return failed('observed_coding_seconds must be positive or null');
    const result = this.#file.write(false, (sql) => {
      sql.upsert.run(rowOf(record));
      return {};
    });
    if (!result.success) {
      console.warn('[OutcomeStore] write failed:', result.error);
      logAppError('outcome_write_failed', { message: result.error });
    }
    return result;
  }

  /** Not in one transaction, so that a refused record doesn't undo the others. */
  upsertMany(records: readonly NewOutcome[]): { written: number; failed: number } {
    const written = records.filter((record) => this.upsert(record).success).length;
    return { written, failed: records.length - written };
  }

  /** Newest first; both days belong to the range. */
  selectRange(userId: Account, fromDate: string, toDate: string): OutcomeRecord[] {
    return this.#records('range', userId ?? '', fromDate, toDate);
  }

  selectSince(userId: Account, pushedAfterMs: number): OutcomeRecord[] {
    return this.#records('since', userId ?? '', pushedAfterMs);
  }

  /** All of the account's pushes. */
  selectPushes(userId: Account): StoredPush[] {
    const rows = this.#file.read([], (sql) => sql.pushes.all(userId ?? '') as OutcomeRow[]).data;
    return rows.map(({ bracket_from, bracket_to, ...push }) => ({
      ...push,
      bracket: bracketOf(bracket_from, bracket_to),
    }));
  }

  latestPushedAt(userId: Account, repoSlug: string): number {
    return this.#file.read(0, (sql) => sql.latest.pluck().get(userId ?? '', repoSlug) as number).data;
  }

  checkpoint(): CheckpointResult | null {
    return this.#file.checkpoint();
  }

  close(): void {
    this.#file.close();
  }

  #records(statement: 'range' | 'since', ...values: (string | number)[]): OutcomeRecord[] {
    return this.#file.read([], (sql) => (sql[statement].all(...values) as OutcomeRow[]).map(hydrate)).data;
  }
}

function rowOf(record: NewOutcome): OutcomeRow {
  return {
    user_id: record.user_id ?? '',
    type: record.type ?? 'push',
    provider: record.provider ?? null,
    owner: record.owner ?? null,
    repo: record.repo,
    ref: record.ref,
    head: record.head,
    commits: JSON.stringify(record.commits ?? []),
    pushed_at: record.pushed_at,
    change_id: record.change_id ?? null,
    state: record.state ?? 'pushed',
    observed_coding_seconds: record.observed_coding_seconds ?? null,
    unjudged_seconds: record.unjudged_seconds ?? 0,
    bracket_from: record.bracket?.from ?? null,
    bracket_to: record.bracket?.to ?? null,
    local_date: record.local_date,
    captured_at: record.captured_at ?? Date.now(),
  };
}

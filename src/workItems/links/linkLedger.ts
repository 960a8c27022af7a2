import { setImmediate as nextTurn } from 'node:timers/promises';
import type { TaskEventStore } from '../../stats/index.ts';
import type { SqliteDatabase } from '../../storage/index.ts';

/** The backend's answer about one session, "no item" included. */
export interface Judgment {
  group_key: string;
  pool_hash: string;
  judged_at: number;
  n_blocks: number;
  item_ref: string | null;
  /** The person has unlinked the session: it is never judged again. */
  user_locked: boolean;
}

export interface BlockRef {
  block_id: string;
  local_date: string;
}

export interface LinkRow extends BlockRef {
  item_ref: string;
  item_key: string;
  item_url: string | null;
  group_key: string;
  source: 'model' | 'user';
  set_at: number;
}

interface GroupId {
  scopeUserId: string;
  groupKey: string;
}

export interface NewJudgment extends GroupId {
  poolHash: string;
  judgedAt: number;
  nBlocks: number;
  itemRef: string | null;
  item: { key?: string; url?: string } | null;
  blocks: readonly BlockRef[];
}

interface SweepLimits {
  scopeUserId: string;
  beforeDate: string;
  beforeMs: number;
}

interface LinkStats {
  judged: number;
  linked_groups: number;
  linked_blocks: number;
  user_rows: number;
}

/** After a failure, `data` is an empty value of its type. */
type ReadOutcome<Data> = { success: boolean; data: Data; error?: string };

export type LinkLedger = ReturnType<typeof createLinkLedger>;

/**
 * Records which blocks of the timeline belong to which ticket. The ledger's tables lie in the timeline's database,
 * whose open handle it uses. No method throws.
 */
export function createLinkLedger(withHandle: TaskEventStore['withHandle']) {
  const read = <Data>(empty: Data, use: (db: SqliteDatabase) => Data): ReadOutcome<Data> => ({
    data: empty,
    ...withHandle(use),
  });
  const write = <Data>(use: (db: SqliteDatabase) => Data) => withHandle((db) => db.transaction(use)(db));

  return {
    /** Reads the judgments of the given sessions only: the ledger holds years, and a drain looks at two weeks. */
    judgments: (userId: string, groupKeys: readonly string[]) =>
      read(new Map<string, Judgment>(), (db) => selectJudgments(db, userId, groupKeys)),

    /**
     * When the first of the days began whose finished work was listed since an instant: after an absence, long before it.
     * `CROSS` has SQLite begin with the few days, not with years of rows.
     */
    listedSince: (userId: string, sinceIso: string) =>
      read<string | null>(
        null,
        (db) =>
          db
            .prepare<[string, string], string | null>(`
            SELECT MIN(occurred_at) FROM days CROSS JOIN task_events USING (user_id, local_date)
            WHERE user_id = ? AND done_completed_at >= ?`)
            .pluck()
            .get(userId, sinceIso) ?? null,
      ),

    writeJudgment: (judgment: NewJudgment) =>
      write((db) => {
        upsertJudgment(db, judgment);
        return { written: replaceModelLinks(db, judgment) };
      }),

    unlinkGroup: (unlink: GroupId & { at: number }) =>
      write((db) => {
        const { changes } = db
          .prepare(
            `UPDATE work_item_links SET source = 'user', state = 'unlinked', set_at = @at WHERE ${IS_IN_GROUP}`,
          )
          .run(unlink);
        db.prepare(`UPDATE work_item_judgments SET item_ref = NULL WHERE ${IS_IN_GROUP}`).run(unlink);
        return { changed: changes };
      }),

    /** Reads the links of the local days from `fromDate` to `toDate`, both included. */
    linksForRange: (range: { scopeUserId: string; fromDate: string; toDate: string }) =>
      read<LinkRow[]>([], (db) =>
        db
          .prepare<[typeof range], LinkRow>(`
            SELECT local_date, block_id, item_ref, item_key, item_url, group_key, source, set_at FROM work_item_links
            WHERE scope_user_id = @scopeUserId AND state = 'linked' AND local_date BETWEEN @fromDate AND @toDate
            ORDER BY local_date, block_id`)
          .all(range),
      ),

    /**
     * Deletes links and judgments whose blocks no longer exist. Recent ones stay, because their blocks may be missing
     * only while the timeline is being rebuilt.
     */
    async sweepOrphans(before: SweepLimits) {
      const data = { links: 0, judgments: 0 };
      for (const kind of ['links', 'judgments'] as const) {
        for (let after: number | null = 0; after !== null; ) {
          const from: number = after;
          const slice = write((db) => sweepSlice(db, kind, before, from));
          if (!slice.success) return slice;
          data[kind] += slice.data.deleted;
          after = slice.data.last;
          await nextTurn();
        }
      }
      return { success: true as const, data };
    },

    stats: (userId: string) =>
      read<LinkStats>(
        { judged: 0, linked_groups: 0, linked_blocks: 0, user_rows: 0 },
        (db) =>
          db
            .prepare(`
              SELECT * FROM
                (SELECT COUNT(*) AS judged, COUNT(item_ref) AS linked_groups
                  FROM work_item_judgments WHERE scope_user_id = @userId),
                (SELECT COUNT(*) FILTER (WHERE state = 'linked') AS linked_blocks,
                    COUNT(*) FILTER (WHERE source = 'user') AS user_rows
                  FROM work_item_links WHERE scope_user_id = @userId)`)
            .get({ userId }) as LinkStats,
      ),
  };
}

const IS_IN_GROUP = 'scope_user_id = @scopeUserId AND group_key = @groupKey';

/** The ledger holds years of rows: a sweep in one go would block the process. */
const SWEEP_SLICE_ROWS = 1000;

const IS_OLD_ORPHAN = {
  links: `local_date < @beforeDate
    AND NOT EXISTS (SELECT 1 FROM task_events WHERE id = block_id AND user_id = @scopeUserId)`,
  judgments: `judged_at < @beforeMs
    AND NOT EXISTS (SELECT 1 FROM task_events WHERE session_id = group_key AND +user_id = @scopeUserId)`,
};

/**
 * Sweeps the rows that follow the row id `after`. `last` is the last row id of the slice, or null past the table's end.
 * The `+` before a column keeps SQLite from using that column's index.
 */
function sweepSlice(
  db: SqliteDatabase,
  kind: keyof typeof IS_OLD_ORPHAN,
  limits: SweepLimits,
  after: number,
) {
  const table = `work_item_${kind}`;
  const last = db
    .prepare(`SELECT MAX(id) FROM (SELECT rowid AS id FROM ${table} WHERE rowid > ? ORDER BY rowid LIMIT ?)`)
    .pluck()
    .get(after, SWEEP_SLICE_ROWS) as number | null;
  const { changes } = db
    .prepare(`
      DELETE FROM ${table}
      WHERE rowid > @after AND rowid <= @last AND +scope_user_id = @scopeUserId AND ${IS_OLD_ORPHAN[kind]}`)
    .run({ ...limits, after, last });
  return { deleted: changes, last };
}

function selectJudgments(
  db: SqliteDatabase,
  userId: string,
  groupKeys: readonly string[],
): Map<string, Judgment> {
  const rows = db
    .prepare<{ userId: string; keys: string }, Omit<Judgment, 'user_locked'> & { user_locked: number }>(`
      SELECT group_key, pool_hash, judged_at, n_blocks, item_ref,
        EXISTS (SELECT 1 FROM work_item_links AS link
          WHERE link.scope_user_id = @userId AND link.group_key = judged.group_key AND source = 'user') AS user_locked
      FROM work_item_judgments AS judged
      WHERE scope_user_id = @userId AND group_key IN (SELECT value FROM json_each(@keys))`)
    .all({ userId, keys: JSON.stringify(groupKeys) });
  return new Map(rows.map((row) => [row.group_key, { ...row, user_locked: row.user_locked === 1 }]));
}

function upsertJudgment(db: SqliteDatabase, judgment: NewJudgment): void {
  db.prepare(`
    INSERT OR REPLACE INTO work_item_judgments (scope_user_id, group_key, pool_hash, judged_at, n_blocks, item_ref)
    VALUES (@scopeUserId, @groupKey, @poolHash, @judgedAt, @nBlocks, @itemRef)`).run(judgment);
}

/**
 * Returns how many blocks it has linked. Blocks that the person has unlinked are left alone, and so are those of the
 * session that weren't judged now: they are too old, or excluded since.
 */
function replaceModelLinks(db: SqliteDatabase, judgment: NewJudgment): number {
  const { scopeUserId, groupKey, judgedAt, itemRef, item, blocks } = judgment;
  db.prepare(`
    DELETE FROM work_item_links
    WHERE ${IS_IN_GROUP} AND source = 'model' AND (
      block_id IN (SELECT value FROM json_each(@judged))
      OR NOT EXISTS (
        SELECT 1 FROM task_events WHERE id = block_id AND user_id = @scopeUserId AND session_id = @groupKey
      )
    )`).run({ scopeUserId, groupKey, judged: JSON.stringify(blocks.map(({ block_id }) => block_id)) });
  if (!itemRef || !item) return 0;
  const unlinked = new Set(
    db
      .prepare(`SELECT block_id FROM work_item_links WHERE ${IS_IN_GROUP} AND source = 'user'`)
      .pluck()
      .all(judgment),
  );
  const insert = db.prepare(`
    INSERT OR REPLACE INTO work_item_links
      (scope_user_id, local_date, block_id, item_ref, item_key, item_url, group_key, source, state, set_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, 'model', 'linked', ?)`);
  const linked = blocks.filter(
    ({ block_id, local_date }) => block_id && local_date && !unlinked.has(block_id),
  );
  for (const { block_id, local_date } of linked) {
    insert.run(
      scopeUserId,
      local_date,
      block_id,
      itemRef,
      item.key || itemRef,
      item.url || null,
      groupKey,
      judgedAt,
    );
  }
  return linked.length;
}

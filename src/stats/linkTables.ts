/**
 * The two tables of the link ledger. They live in the task-events file, so that one transaction, one integrity
 * check and one recovery cover the timeline and what is tied to it.
 */
export const LINK_LEDGER_DDL = `
  CREATE TABLE IF NOT EXISTS work_item_links (
    scope_user_id TEXT NOT NULL,
    local_date TEXT NOT NULL,
    block_id TEXT NOT NULL,
    item_ref TEXT NOT NULL,
    item_key TEXT NOT NULL,
    item_url TEXT,
    group_key TEXT NOT NULL,
    source TEXT NOT NULL,
    state TEXT NOT NULL,
    set_at INTEGER NOT NULL,
    PRIMARY KEY (scope_user_id, local_date, block_id, item_ref)
  );
  CREATE INDEX IF NOT EXISTS work_item_links_scope_date_idx ON work_item_links (scope_user_id, local_date);
  CREATE INDEX IF NOT EXISTS work_item_links_scope_group_idx ON work_item_links (scope_user_id, group_key);
  CREATE TABLE IF NOT EXISTS work_item_judgments (
    scope_user_id TEXT NOT NULL,
    group_key TEXT NOT NULL,
    pool_hash TEXT NOT NULL,
    judged_at INTEGER NOT NULL,
    n_blocks INTEGER NOT NULL,
    item_ref TEXT,
    PRIMARY KEY (scope_user_id, group_key)
  );
`;

export function ensureLinkTables(db: { exec(sql: string): unknown }): void {
  db.exec(LINK_LEDGER_DDL);
}

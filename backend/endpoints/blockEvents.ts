import type { Backend } from '../backend.ts';

/** The distractions that earlier versions blocked and stored here. Each device reads a person's last months once. */
export function blockEventsEndpoints({ db, table }: Backend): void {
  db.exec(`CREATE TABLE IF NOT EXISTS block_events (
    id TEXT PRIMARY KEY, user_id TEXT NOT NULL REFERENCES auth_users (id) ON DELETE CASCADE,
    occurred_at TEXT, url TEXT, app_name TEXT, page_title TEXT, reason TEXT, source TEXT, confidence REAL,
    active_task_title TEXT, device_id TEXT
  )`);
  table('block_events', { owner: 'user_id' });
}

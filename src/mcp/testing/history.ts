import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { ONE_MINUTE_MS } from '@workmosaic/shared';
import Database from 'better-sqlite3';
import { SETTINGS_FILE } from '../../settings/index.ts';
import { TASK_EVENTS_FILE, TaskEventStore } from '../../stats/index.ts';
import { migrateTeamStore } from '../../teams/index.ts';
import { createWorkItemStore, type Ticket } from '../../workItems/index.ts';

/** A Wednesday noon in Berlin. */
export const NOW = Date.parse('2026-03-11T12:00:00+01:00');

type Row = Record<string, unknown>;

/** `start` is a time in Berlin, such as "2026-03-10 09:00". */
function timesOf(start: string, minutes: number) {
  const startMs = Date.parse(`${start.replace(' ', 'T')}:00+01:00`);
  return { local_date: start.slice(0, 10), startMs, endMs: startMs + minutes * ONE_MINUTE_MS };
}

function writerOf(db: Database.Database) {
  return (table: string, row: Row) => {
    const values = Object.values(row).map((value) => (Array.isArray(value) ? JSON.stringify(value) : value));
    db.prepare(`INSERT INTO ${table} (${Object.keys(row)}) VALUES (${values.map(() => '?')})`).run(values);
  };
}

/** The files of Ada's computer, in their real layouts, for a test or a benchmark to fill. */
export function writeHistory(userDataDir: string) {
  mkdirSync(userDataDir, { recursive: true });
  new TaskEventStore({ userDataDir }).close();
  const db = new Database(join(userDataDir, TASK_EVENTS_FILE));
  const opened = [db];
  const insert = writerOf(db);
  let count = 0;

  function settings(changes: Row = {}): void {
    const values = { last_user_id: 'ada', timezone: 'Europe/Berlin', read_git_history: true, ...changes };
    writeFileSync(join(userDataDir, SETTINGS_FILE), JSON.stringify(values));
  }
  settings();

  return {
    userDataDir,
    db,
    settings,
    block(start: string, minutes: number, title: string, { ticket, ...more }: Row = {}): void {
      const { local_date, startMs, endMs } = timesOf(start, minutes);
      const [occurred_at, end] = [startMs, endMs].map((ms) => new Date(ms).toISOString());
      const id = `block-${++count}`;
      const times = {
        local_date,
        occurred_at,
        inference_window: `[${occurred_at},${end})`,
        active_seconds: minutes * 60,
      };
      insert('task_events', {
        id,
        user_id: 'ada',
        title,
        source: 'inferred',
        session_id: title,
        ...times,
        ...more,
      });
      if (!ticket) return;
      const link = {
        block_id: id,
        item_ref: `linear:${ticket}`,
        item_key: ticket,
        group_key: title,
        local_date,
      };
      insert('work_item_links', {
        scope_user_id: more.user_id ?? 'ada',
        source: 'model',
        state: 'linked',
        set_at: 1,
        ...link,
      });
    },
    done(local_date: string, title: string, more: Row = {}): void {
      const entry = { kind: 'done', title, thread_label: 'Sign-in', evidence: [], ...more };
      insert('done_entries', {
        user_id: 'ada',
        local_date,
        session_id: 's',
        entry_id: `${++count}`,
        ...entry,
      });
    },
    tickets(...tickets: (Pick<Ticket, 'key'> & Partial<Ticket>)[]): void {
      const store = createWorkItemStore(userDataDir);
      const usual = { title: 'A ticket', status: 'Started', status_cat: 'in_progress' };
      const items = tickets.map((item) => ({ ref: `linear:${item.key}`, ...usual, ...item }) as Ticket);
      store.updateConnection('ada', 'linear', {});
      store.writeSnapshot('ada', 'linear', { workspace: null, items });
    },
    team(team_id: string, name: string) {
      const teamDb = new Database(join(userDataDir, `team-${team_id}.sqlite`));
      opened.push(teamDb);
      migrateTeamStore(teamDb);
      const add = writerOf(teamDb);
      add('team_meta', { id: 1, team_id, name });
      const ofMember = (member_user_id: string) => ({
        team_id,
        member_user_id,
        staged_at: new Date(NOW).toISOString(),
      });
      return {
        db: teamDb,
        add,
        ofMember,
        block(member: string, start: string, minutes: number, title: string, more: Row = {}): void {
          const { local_date, startMs: start_ms, endMs: end_ms } = timesOf(start, minutes);
          const times = {
            local_date,
            start_ms,
            end_ms,
            active_minutes: Math.floor(minutes),
            active_seconds: minutes * 60,
          };
          add('team_blocks', {
            ...ofMember(member),
            id: `${++count}`,
            member_name: `${member} of old`,
            title,
            ...times,
            ...more,
          });
        },
      };
    },
    close(): void {
      for (const each of opened) each.close();
    },
  };
}

import { join } from 'node:path';
import { failed, ONE_HOUR_MS, parseJson, rowEndMs } from '@workmosaic/shared';
import type { ActivityItem, StretchGroup, TaskEventRow } from '../bridge/storeRows.ts';
import type { CheckpointResult, StoreHealth } from '../storage/index.ts';
import {
  type ReadResult,
  type SqliteDatabase,
  type SqliteEngine,
  type SqliteStatement,
  StoreFile,
  sqliteEngine,
  type WriteResult,
} from '../storage/index.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import { type DatedDoneEntry, type DoneDay, type DoneEntry, toDoneDayEntry, toDoneEntry } from './doneDay.ts';
import { _fromRow, _toParams, type NewTaskEventRow } from './taskEventRows.ts';
import {
  migrateTaskEvents,
  TASK_EVENT_STATEMENTS,
  TASK_EVENTS_FILE,
  type TaskEventStatement,
} from './taskEventSchema.ts';

export interface TaskEventStoreOptions {
  userDataDir?: string;
  fileName?: string;
  /** The SQLite engine; null stands for an installation without one. */
  engine?: SqliteEngine | null;
}

export interface TimelineSync {
  userId: string;
  /** Rows that become final. */
  freezeRows?: readonly NewTaskEventRow[];
  /** The whole of what is still open; replaces the previous tail. */
  tailRows?: readonly NewTaskEventRow[];
  watermarkMs?: number | null;
}

export type TimelineSyncResult = WriteResult<{ freezeInserted: string[]; watermarkAdvanced: boolean }>;

export type RowsResult = ReadResult<TaskEventRow[]>;

export interface DayCounts {
  data: Map<string, number>;
  /** Rows still being derived, only for days that have any. */
  unsettled: Map<string, number>;
  error: { message: string } | null;
}

export interface DayEdit {
  groups: StretchGroup[];
  updated_at: string | null;
}

interface OfUser {
  userId: string;
}

interface RowsOfUser extends OfUser {
  ids: readonly string[];
}

/** Local days, both included. */
interface DaysOfUser extends OfUser {
  fromDate: string;
  toDate: string;
}

type TaskEventSql = Record<TaskEventStatement, SqliteStatement>;

/** Comes after every time that a row can name. */
const END_OF_TIME = '9999-12-31T23:59:59.999Z';
const WATERMARK_FALLBACK_AGE_MS = 600_000;

/**
 * The timeline on this device: one file for every account, one connection for the whole process. Nothing here
 * throws into its caller; without an engine or a file that opens, every answer says so.
 */
export class TaskEventStore {
  readonly filePath: string;
  readonly #file: StoreFile<TaskEventStatement>;

  constructor(options: TaskEventStoreOptions = {}) {
    const folder = options.userDataDir ?? process.cwd();
    this.filePath = join(folder, options.fileName ?? TASK_EVENTS_FILE);
    this.#file = new StoreFile({
      prefix: 'TaskEventStore',
      slug: 'task_store',
      engine: options.engine === undefined ? sqliteEngine() : options.engine,
      migrate: migrateTaskEvents,
      statements: TASK_EVENT_STATEMENTS,
    });
    this.#file.open(this.filePath);
  }

  // Lifecycle

  health(): StoreHealth {
    return this.#file.health();
  }

  isOpen(): boolean {
    return this.#file.db !== null;
  }

  get isOpening(): boolean {
    return this.#file.isOpening;
  }

  /** Resolves once the check is over that a large file needs after a process that was killed. */
  opened(): Promise<void> {
    return this.#file.opened();
  }

  checkpoint(): CheckpointResult | null {
    return this.#file.checkpoint();
  }

  close(): void {
    this.#file.close();
  }

  /** Lends the open handle to a module that keeps its own tables in this file. */
  withHandle<Answer>(use: (db: SqliteDatabase) => Answer): WriteResult<{ data: Answer }> {
    const { db, isClosed } = this.#file;
    if (db === null) return failed(isClosed ? 'sqlite_closed' : 'sqlite_unavailable');
    const outerTransaction = db.inTransaction;
    try {
      const data = use(db);
      if (db.inTransaction && !outerTransaction) throw new Error('transaction left open');
      return { success: true, data };
    } catch (error) {
      // Left open, it would swallow every later write of the timeline until the process ends.
      if (db.inTransaction && !outerTransaction) this.#rollBack(db);
      this.#file.noteFailure(error);
      return failed(error);
    }
  }

  #rollBack(db: SqliteDatabase): void {
    try {
      db.exec('ROLLBACK');
    } catch {
      // SQLite has already undone it.
    }
  }

  #rows(statement: TaskEventStatement, ...params: unknown[]): RowsResult {
    return this.#file.read([], (sql) =>
      sql[statement].all(...params.map((value) => value ?? null)).map(_fromRow),
    );
  }

  /** For the readers that answer a plain value: any failure reads as `none`. */
  #read<Answer, None>(none: None, run: (sql: TaskEventSql) => Answer): Answer | None {
    return this.#file.read<Answer | None>(none, run).data;
  }

  // The timeline and its watermark

  /**
   * Freezes rows and replaces the tail in one transaction: a sync lands whole or changes nothing. A frozen row
   * keeps its id against every later row.
   */
  syncTimeline({
    userId,
    freezeRows = [],
    tailRows = [],
    watermarkMs = null,
  }: TimelineSync): TimelineSyncResult {
    return this.#file.write(!userId && 'no_user_id', (sql, db) =>
      db
        .transaction(() => {
          sql.deleteTail.run(userId);
          const freezeInserted: string[] = [];
          for (const row of freezeRows) {
            const { changes } = sql.insert.run(..._toParams({ ...row, user_id: userId, settled: 1 }));
            if (changes > 0) freezeInserted.push(row.id);
          }
          for (const row of tailRows) sql.insert.run(..._toParams({ ...row, user_id: userId, settled: 0 }));
          const watermarkAdvanced =
            Number.isFinite(watermarkMs) && sql.advanceWatermark.run({ userId, watermarkMs }).changes > 0;
          return { freezeInserted, watermarkAdvanced };
        })
        .immediate(),
    );
  }

  getWatermark(userId: string): number | null {
    return this.#read(null, (sql) => watermarkIn(sql, userId));
  }

  /** Writes the account's first watermark; an existing one stays. */
  seedWatermark(userId: string, watermarkMs: number): WriteResult {
    return this.#writeWatermark('seedWatermark', userId, watermarkMs);
  }

  /** For a rebuild of history. The running engine raises the watermark by `syncTimeline`. */
  raiseWatermark(userId: string, watermarkMs: number): WriteResult {
    return this.#writeWatermark('raiseWatermark', userId, watermarkMs);
  }

  #writeWatermark(how: 'seedWatermark' | 'raiseWatermark', userId: string, watermarkMs: number): WriteResult {
    return this.#file.write(!(userId && Number.isFinite(watermarkMs)) && 'bad_args', (sql) => {
      sql[how].run(userId, watermarkMs);
      return {};
    });
  }

  /**
   * Mends a watermark ahead of the clock, which would keep the timeline empty until that time comes: back to the
   * newest frozen end that has passed, else to ten minutes ago. No emit settles the future, so the clock was wrong.
   */
  setBackWatermark(
    userId: string,
    nowMs: number = Date.now(),
  ): WriteResult<{ watermarkMs: number | null; setBackFromMs: number | null }> {
    return this.#file.write(!(userId && Number.isFinite(nowMs)) && 'bad_args', (sql) => {
      const storedMs = watermarkIn(sql, userId);
      if (storedMs === null || storedMs <= nowMs) {
        return { watermarkMs: storedMs, setBackFromMs: null };
      }
      let watermarkMs = Number.NEGATIVE_INFINITY;
      for (const row of sql.frozenUntil.iterate(userId, new Date(nowMs).toISOString())) {
        const endMs = rowEndMs(row as TaskEventRow);
        if (endMs !== null && endMs <= nowMs && endMs > watermarkMs) watermarkMs = endMs;
      }
      if (watermarkMs === Number.NEGATIVE_INFINITY) watermarkMs = nowMs - WATERMARK_FALLBACK_AGE_MS;
      sql.setWatermark.run(watermarkMs, userId);
      const aheadHours = Math.ceil((storedMs - nowMs) / ONE_HOUR_MS);
      console.warn(`[TaskEventStore] watermark lay ${aheadHours} h ahead of the clock; set back`);
      logAppError('task_store_watermark_set_back', { ahead_hours: aheadHours });
      return { watermarkMs, setBackFromMs: storedMs };
    });
  }

  /** When the frozen row that starts last ended, in epoch milliseconds. */
  latestSettledEndMs(userId: string): number | null {
    return this.#read(null, (sql) => {
      const row = sql.newestFrozen.get(userId ?? null) as TaskEventRow | undefined;
      return row === undefined ? null : rowEndMs(row);
    });
  }

  selectTail({ userId }: OfUser): RowsResult {
    return this.#rows('tail', userId);
  }

  /** Frozen rows whose pages and applications have not been listed yet, oldest first. */
  selectUndescribed({
    userId,
    limit = 20,
    since = '0000-01-01T00:00:00.000Z',
  }: OfUser & { limit?: number; since?: string }): RowsResult {
    return this.#rows('undescribed', userId, since, limit);
  }

  selectSettledSince({ userId, sinceIso }: OfUser & { sinceIso: string }): RowsResult {
    return this.#rows('settledSince', userId, sinceIso);
  }

  deleteForUserDates(userId: string, dates: readonly string[]): WriteResult {
    return this.#file.write(!(userId && isFilledList(dates)) && 'bad_args', (sql) => {
      sql.deleteDates.run(userId, JSON.stringify(dates));
      return {};
    });
  }

  // Single rows and the person's corrections

  /** Adds a row; one whose id is known already stays as it is, which is a success too. */
  insert(row: NewTaskEventRow): WriteResult {
    return this.#file.write(false, (sql) => {
      sql.insert.run(..._toParams(row));
      return {};
    });
  }

  /** Annotates a frozen row once. `changed` is 0 when that was done before or the row is not final. */
  setBlockDescription({
    id,
    description,
    activity,
  }: {
    id: string;
    description: string;
    activity?: readonly ActivityItem[] | null;
  }): WriteResult<{ changed: number }> {
    return this.#file.write(!(id && typeof description === 'string') && 'bad_args', (sql) => {
      const list = Array.isArray(activity) ? JSON.stringify(activity) : null;
      return { changed: sql.describe.run(description, list, id).changes };
    });
  }

  /** Renames final rows of the engine. Tail rows are derived anew, and the person's own rows are theirs. */
  renameRows({ userId, ids, title }: RowsOfUser & { title: string }): WriteResult<{ changed: number }> {
    const name = typeof title === 'string' ? title.trim() : '';
    return this.#file.write(!(userId && isFilledList(ids) && name) && 'bad_args', (sql, db) =>
      db
        .transaction(() => {
          const { changes: changed } = sql.rename.run(name, userId, JSON.stringify(ids));
          if (changed > 0) sql.relabelDone.run(userId, JSON.stringify(ids));
          return { changed };
        })
        .immediate(),
    );
  }

  /** Deletes rows that the person added, whatever ids are sent: recorded time can't be deleted here. */
  deleteUserRows({ userId, ids }: RowsOfUser): WriteResult<{ rows: TaskEventRow[] }> {
    return this.#file.write(!(userId && isFilledList(ids)) && 'bad_args', (sql, db) =>
      db
        .transaction(() => {
          const rows = sql.byIds.all(userId, JSON.stringify(ids)).map(_fromRow);
          const own = rows.filter(({ source }) => source === 'user');
          for (const { id } of own) sql.deleteUserRow.run(userId, id);
          return { rows: own };
        })
        .immediate(),
    );
  }

  /** Erases what an account did and was told about it. Its watermark stays, so that nothing is derived again. */
  deleteForUser(userId: string): WriteResult {
    return this.#file.write(!userId && 'no_user_id', (sql, db) => {
      db.transaction(() => {
        sql.deleteRows.run(userId);
        sql.deleteDoneEntries.run(userId);
        sql.deleteDoneRuns.run(userId);
        sql.deleteDays.run(userId);
      }).immediate();
      return {};
    });
  }

  // Readers of the timeline

  selectByIds({ userId, ids }: RowsOfUser): RowsResult {
    if (this.isOpen() && !(userId && isFilledList(ids))) return { data: [], error: null };
    return this.#rows('byIds', userId, JSON.stringify(ids));
  }

  selectHotWindow({
    userId,
    sinceIso,
    beforeIso = END_OF_TIME,
    limit = 4000,
  }: OfUser & { sinceIso: string; beforeIso?: string; limit?: number }): RowsResult {
    return this.#rows('hotWindow', userId, sinceIso, beforeIso, limit);
  }

  selectRange({ userId, fromIso, toIso }: OfUser & { fromIso: string; toIso: string }): RowsResult {
    return this.#rows('range', userId, fromIso, toIso);
  }

  selectPage({ userId, beforeIso, limit = 100 }: OfUser & { beforeIso: string; limit?: number }): RowsResult {
    return this.#rows('page', userId, beforeIso, limit);
  }

  /** Rows by the day they began on, as the calendar draws them. */
  selectLocalDateRange({ userId, fromDate, toDate }: DaysOfUser): RowsResult {
    return this.#rows('localDateRange', userId, fromDate, toDate);
  }

  /** The last day before another one that has rows; null without any. */
  selectDayBefore({ userId, localDate }: OfUser & { localDate: string }): ReadResult<string | null> {
    return this.#file.read<string | null>(null, (sql) => {
      const { day } = sql.dayBefore.get(userId, localDate) as { day: string | null };
      return day;
    });
  }

  /** Whether a task of this name was done on a day. */
  hasNamed({ title, ...day }: OfUser & { localDate: string; title: string }): ReadResult<boolean> {
    return this.#file.read(false, (sql) => sql.named.get({ ...day, title: title.trim() }) !== undefined);
  }

  countByLocalDate({ userId, days = 7 }: OfUser & { days?: number }): DayCounts {
    const { data, error } = this.#file.read([], (sql) => sql.countByLocalDate.all(userId, days));
    const counts = data as { local_date: string; total: number; unsettled: number }[];
    const open = counts.filter(({ unsettled }) => unsettled > 0);
    return {
      data: new Map(counts.map(({ local_date, total }) => [local_date, total])),
      unsettled: new Map(open.map(({ local_date, unsettled }) => [local_date, unsettled])),
      error,
    };
  }

  // Days: named stretches and outcomes

  setDayEdit({
    userId,
    localDate,
    groups,
  }: OfUser & { localDate: string; groups: readonly StretchGroup[] }): WriteResult {
    return this.#file.write(!(userId && localDate && Array.isArray(groups)) && 'bad_args', (sql) => {
      sql.writeDayEdit.run(userId, localDate, JSON.stringify(groups), new Date().toISOString());
      return {};
    });
  }

  getDayEdit(day: OfUser & { localDate: string }): DayEdit | null {
    return this.readDayEdit(day).data;
  }

  /** For whoever writes a day's names anew: those that can't be read are not absent. */
  readDayEdit({ userId, localDate }: OfUser & { localDate: string }): ReadResult<DayEdit | null> {
    return this.#file.read<DayEdit | null>(null, (sql) => {
      const row = sql.dayEdit.get(userId ?? null, localDate ?? null) as
        | { edits: string; edits_updated_at: string | null }
        | undefined;
      const groups = parseJson(row?.edits);
      return row && Array.isArray(groups) ? { groups, updated_at: row.edits_updated_at } : null;
    });
  }

  getDayEdits({ userId, fromDate, toDate }: DaysOfUser): Map<string, StretchGroup[]> {
    const edits = new Map<string, StretchGroup[]>();
    this.#read(null, (sql) => {
      for (const stored of sql.dayEdits.all(userId ?? null, fromDate ?? null, toDate ?? null)) {
        const day = stored as { local_date: string; edits: string };
        const groups = parseJson(day.edits);
        if (Array.isArray(groups)) edits.set(day.local_date, groups);
      }
    });
    return edits;
  }

  /** Notes that a day's outcomes are complete; the first time stands. */
  markDoneDay(userId: string, localDate: string, at: string = new Date().toISOString()): void {
    if (!userId || !localDate) return;
    this.#read(null, (sql) => sql.markDoneDay.run(userId, localDate, at));
  }

  /** For whoever sends a day's list: one that can't be read is not an empty one. */
  readDoneEntries(userId: string, localDate: string): ReadResult<DoneEntry[]> {
    const { data, error } = this.#readDoneEntries(userId, localDate, localDate);
    return { data: data.map(({ local_date: _day, ...entry }) => entry), error };
  }

  selectDoneEntries(userId: string, localDate: string): DoneEntry[] {
    return this.readDoneEntries(userId, localDate).data;
  }

  selectDoneEntriesRange(userId: string, fromDate: string, toDate: string): DatedDoneEntry[] {
    return this.#readDoneEntries(userId, fromDate, toDate).data;
  }

  #readDoneEntries(userId: string, fromDate: string, toDate: string): ReadResult<DatedDoneEntry[]> {
    return this.#file.read([], (sql) =>
      sql.doneEntries.all(userId ?? null, fromDate ?? null, toDate ?? null).map(toDoneEntry),
    );
  }

  /** A day's outcomes without what was typed, or null when the store can't tell. */
  getDayDone({ userId, localDate }: OfUser & { localDate: string }): DoneDay | null {
    if (!userId || !localDate) return null;
    return this.#read(null, (sql) => {
      const day = sql.doneDay.get(userId, localDate) as { done_completed_at: string | null } | undefined;
      const completedAt = day?.done_completed_at ?? null;
      const entries = sql.doneEntries.all(userId, localDate, localDate).map(toDoneEntry).map(toDoneDayEntry);
      return { ready: completedAt !== null, entries };
    });
  }
}

function watermarkIn(sql: TaskEventSql, userId: string): number | null {
  const value = (sql.watermark.get(userId ?? null) as { watermark_ms: unknown } | undefined)?.watermark_ms;
  return typeof value === 'number' ? value : null;
}

function isFilledList(value: unknown): value is readonly string[] {
  return Array.isArray(value) && value.length > 0;
}

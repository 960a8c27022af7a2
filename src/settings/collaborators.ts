import type { BlockRow, TaskEventRow, UnblockDay } from '../bridge/storeRows.ts';
import type { ExtensionServer, PushTarget, StatsCacheWriter } from '../commands/index.ts';
import type {
  NewTaskEventRow,
  TimelineSync as StoreSync,
  TimelineSyncResult,
  Unblock,
} from '../stats/index.ts';
import type { WriteResult } from '../storage/index.ts';

/** The services that the settings need. Each may be absent until start-up has built it. */
export interface SettingsCollaborators {
  authManager: SessionSource | null;
  mainWindow: PushTarget | null;
  localServer: ExtensionServer | null;
  statsCache: StatsCacheWriter | null;
  taskEventStore: TimelineStore | null;
  blockStore: UnblockLedgerStore | null;
  /** Makes the inference engine forget the account it worked for. */
  resetTaskAssembler: (() => void) | null;
}

export interface SessionSource {
  ensureValidToken(): Promise<boolean>;
  getSession(): { user?: { id: string } | null } | null;
  isSessionDead?(): boolean;
}

export interface TimelineStore {
  insert(row: NewTaskEventRow): WriteResult;
  /** Deletes only rows that the person added and answers them. */
  deleteUserRows(request: { userId: string; ids: string[] }): WriteResult<{ rows: TaskEventRow[] }>;
  syncTimeline(request: StoreSync): TimelineSyncResult;
}

export interface UnblockLedgerStore {
  /** Points the store at one person's file; false when it cannot be opened. */
  ensureUser(userId: string): boolean;
  /** The person whose file the store was last pointed at, whether or not that file is open. */
  getUserId(): string | null;
  isOpen(): boolean;
  /** `changed` is 0 when a row of this id was already there. */
  insertBlock(row: BlockRow): WriteResult<{ changed: number }>;
  noteUnblock(unblock: Unblock): WriteResult<{ unblocksUsed: number | null }>;
  getUnblockDay(localDate: string): UnblockDay | null;
  /** Null when the ledger can't be read. */
  countUnblocks(localDate: string): number | null;
}

import { join } from 'node:path';
import { listOf, parseJson, textOr } from '@workmosaic/shared';
import type {
  BundleBlock,
  BundleDoneEntry,
  BundleTicket,
  MemberRecord,
  PendingInvite,
  RosterRow,
  TeamBlockRow,
} from '../../bridge/channels/teams.ts';
import type { StretchGroup } from '../../bridge/storeRows.ts';
import {
  type CheckpointResult,
  type SqliteEngine,
  type SqliteStatement,
  StoreFile,
  type StoreHealth,
  sqliteEngine,
  type WriteResult,
} from '../../storage/index.ts';
import { parseBlock, type StoredBlock } from './adaptTeamRow.ts';
import { type DayFields, type DayOfMember, packActivity, packTexts } from './packedDays.ts';
import { migrateTeamStore, TEAM_STATEMENTS } from './teamSchema.ts';

type Statement = keyof typeof TEAM_STATEMENTS;

interface DayOfRelay {
  teamId: string;
  memberUserId: string;
  localDate: string;
  stagedAt: string;
}

/** An opened bundle, with the fields of its row at the relay. */
export interface IngestedDay extends DayOfRelay {
  memberName: string;
  tz: string | null;
  blocks: readonly BundleBlock[];
  /** Without a list, the member's stored tickets stay as they are. */
  workItems?: readonly BundleTicket[];
  edits?: readonly StretchGroup[];
  doneReady?: boolean | null;
  done?: readonly BundleDoneEntry[] | null;
}

export interface MemberDay {
  member_user_id: string;
  local_date: string;
  tz: string | null;
  staged_at: string;
  /** Whether the member's computer has gone through the whole day for what got done; null from an older version. */
  done_ready: boolean | null;
  done: BundleDoneEntry[];
  has_blocks: boolean;
}

export type NewestDay = Pick<MemberDay, 'tz' | 'staged_at'>;

export type StoredMember = Pick<
  RosterRow,
  'member_user_id' | 'display_name' | 'joined_at' | 'last_staged_at' | 'updated_at'
> & { setup: string | null };

interface Meta {
  team_id: string | null;
  name: string | null;
  watermark: string | null;
}

const rounded = (value: unknown) => (Number.isFinite(value) ? Math.round(value as number) : null);
const listText = (list: unknown) => (Array.isArray(list) ? JSON.stringify(list) : null);

type BlockOfDay = Omit<TeamBlockRow, keyof DayFields>;

const toStored = (block: BundleBlock): BlockOfDay => ({
  id: block.id,
  title: block.title,
  start_ms: rounded(block.start_ms)!,
  end_ms: rounded(block.end_ms)!,
  active_minutes: rounded(block.active_minutes)!,
  active_seconds: rounded(block.active_seconds),
  description: textOr(block.description, null),
  surfaces: block.surfaces,
  activity: block.activity,
  item_ref: block.work_item?.ref ?? null,
  item_key: block.work_item?.key ?? null,
  item_url: block.work_item?.url ?? null,
});

type Sql = Record<Statement, SqliteStatement>;

/** Removes the blocks of a member's day, in whichever form they were stored. */
function deleteBlocks(sql: Sql, { member_user_id, local_date }: DayOfMember): void {
  const { day = null } = (sql.findDay.get(member_user_id, local_date) ?? {}) as { day?: number | null };
  sql.deleteLooseBlocks.run(member_user_id, local_date);
  sql.deleteDayBlocks.run({ day });
  sql.deleteDay.run(day);
}

function insertLooseBlocks(sql: Sql, day: DayFields, blocks: readonly BlockOfDay[]): void {
  const { team_id, member_user_id, local_date, member_name, tz, staged_at } = day;
  for (const block of blocks) {
    const { id, title, start_ms, end_ms, active_minutes, active_seconds, description } = block;
    const texts = [description, listText(block.surfaces), listText(block.activity)];
    const ticket = [block.item_ref, block.item_key, block.item_url];
    sql.insertLooseBlock.run(
      ...[team_id, member_user_id, local_date, id, member_name, tz, title],
      ...[start_ms, end_ms, active_minutes, active_seconds, ...texts, staged_at, ...ticket],
    );
  }
}

/** `blocks` are in the order of their start. */
function insertPackedBlocks(sql: Sql, day: DayFields, blocks: readonly BlockOfDay[]): void {
  const { team_id, member_user_id, local_date, member_name, tz, staged_at } = day;
  const texts = [packTexts(blocks), packActivity(blocks)];
  const { lastInsertRowid: added } = sql.insertDay.run(
    ...[null, team_id, member_user_id, local_date, member_name, tz, staged_at, ...texts],
  );
  // A damaged store may have lost a day, but not its blocks, and give its number anew.
  sql.deleteDayBlocks.run({ day: added });
  for (const [place, block] of blocks.entries()) {
    const { title, start_ms, end_ms, active_minutes, active_seconds, item_ref, item_key, item_url } = block;
    const times = [start_ms, end_ms, active_minutes, active_seconds];
    sql.insertDayBlock.run(added, place, title, ...times, item_ref, item_key, item_url);
  }
}

/** What a reader has opened of one team, on the only connection that writes the team's file. Nothing here throws. */
export class TeamStore {
  readonly #file: StoreFile<Statement>;

  /** Without a file's name or an SQLite engine, reads are empty and writes fail. */
  constructor({
    userDataDir,
    fileName,
    engine = sqliteEngine(),
  }: { userDataDir: string; fileName: string | null; engine?: SqliteEngine | null }) {
    this.#file = new StoreFile({
      prefix: 'TeamStore',
      slug: 'team_store',
      engine,
      migrate: migrateTeamStore,
      statements: TEAM_STATEMENTS,
    });
    if (fileName) this.#file.open(join(userDataDir, fileName));
  }

  /** Resolves once the check is over that a large file needs after a process that was killed. */
  opened(): Promise<void> {
    return this.#file.opened();
  }

  health(): StoreHealth {
    return this.#file.health();
  }

  checkpoint(): CheckpointResult | null {
    return this.#file.checkpoint();
  }

  close(): void {
    this.#file.close();
  }

  #write(run: (sql: Sql) => unknown): WriteResult {
    return this.#file.write(false, (sql, db) => {
      db.transaction(run)(sql);
      return {};
    });
  }

  #rows<Row>(statement: Statement, ...parameters: unknown[]): Row[] {
    const { data, error } = this.#file.read([], (sql) => sql[statement].all(...parameters));
    if (error && !this.#file.isClosed)
      console.warn(`[TeamStore] reading ${statement} failed:`, error.message);
    return data as Row[];
  }

  /** Replaces the whole day, for the member's computer merges, splits and renames blocks between two bundles. */
  replaceDay(day: IngestedDay): WriteResult {
    const { teamId, memberUserId, memberName, localDate, stagedAt, tz, doneReady = null, edits } = day;
    return this.#write((sql) => {
      const common = {
        team_id: teamId,
        member_user_id: memberUserId,
        local_date: localDate,
        member_name: memberName,
        tz,
        staged_at: stagedAt,
      };
      deleteBlocks(sql, common);
      insertLooseBlocks(sql, common, day.blocks.map(toStored));
      const ready = doneReady === null ? null : Number(doneReady);
      const groups = edits?.length ? listText(edits) : null;
      sql.replaceDay.run(teamId, memberUserId, localDate, tz, ready, listText(day.done), groups, stagedAt);
      if (!day.workItems) return;
      sql.deleteTickets.run(memberUserId);
      for (const { ref, source, key, url, title, status, status_cat, resolved_at } of day.workItems) {
        const texts = [ref, source, key, url, title, status, status_cat].map((text) => text ?? null);
        sql.insertTicket.run(teamId, memberUserId, ...texts, rounded(resolved_at), stagedAt);
      }
    });
  }

  /** Notes a day that can't be opened, unless the store has an earlier copy: it is neither idle nor complete. */
  noteUnreadDay({ teamId, memberUserId, localDate, stagedAt }: DayOfRelay): WriteResult {
    return this.#write((sql) => sql.insertUnreadDay.run(teamId, memberUserId, localDate, stagedAt));
  }

  /** Packs a day from before `date`. Answers whether there was one, and it could be written. */
  packLooseDay(date: string): boolean {
    const packed = this.#file.write(false, (sql, db) => {
      const day = sql.looseDay.get(date) as DayOfMember | undefined;
      if (!day) return { isDone: false };
      db.transaction(() => {
        const blocks = (sql.looseBlocks.all(day.member_user_id, day.local_date) as StoredBlock[]).map(
          parseBlock,
        );
        deleteBlocks(sql, day);
        insertPackedBlocks(sql, blocks[0], blocks);
      })();
      return { isDone: true };
    });
    return packed.success && packed.isDone;
  }

  replaceRoster(members: readonly Partial<MemberRecord>[], nowMs = Date.now()): WriteResult {
    const updatedAt = new Date(nowMs).toISOString();
    return this.#write((sql) => {
      sql.deleteRoster.run();
      for (const { user_id, display_name, joined_at, last_staged_at, setup } of members) {
        if (!user_id) continue;
        const texts = [display_name, joined_at, last_staged_at].map((text) => textOr(text, null));
        sql.insertMember.run(user_id, ...texts, updatedAt, setup ? JSON.stringify(setup) : null);
      }
    });
  }

  replaceInvites(invites: readonly Partial<PendingInvite>[]): WriteResult {
    return this.#write((sql) => {
      sql.deleteInvites.run();
      for (const { id, email, invited_at, emailed_at } of invites) {
        if (id && email) sql.insertInvite.run(id, email, textOr(invited_at, null), textOr(emailed_at, null));
      }
    });
  }

  replaceContext(context: string | null): WriteResult {
    return this.#write((sql) => sql.setContext.run(context || null));
  }

  replaceInfo({ teamId, name }: { teamId: string; name: string | null }): WriteResult {
    return this.#write((sql) => sql.setInfo.run(teamId, name ?? ''));
  }

  /**
   * Records an account that reads the team on this computer. Other accounts aren't shown what the store holds. An owner
   * takes out all others: managers who use the computer too enter themselves again while they are managers.
   */
  addReader(userId: string, { isOnlyOne = false } = {}): WriteResult {
    return this.#write((sql) => {
      sql.addReader.run(userId);
      if (isOnlyOne) sql.removeOtherReaders.run(userId);
    });
  }

  /** Records when the newest relay row was staged that needn't be fetched again. */
  setWatermark(stagedAt: string): WriteResult {
    return this.#write((sql) => sql.setWatermark.run(stagedAt));
  }

  getWatermark(): string | null {
    return this.#rows<Meta>('meta')[0]?.watermark ?? null;
  }

  selectInfo(): { teamId: string; name: string } | null {
    const [meta] = this.#rows<Meta>('meta');
    return meta?.team_id ? { teamId: meta.team_id, name: meta.name ?? '' } : null;
  }

  selectRoster(): StoredMember[] {
    return this.#rows('roster');
  }

  selectInvites(): PendingInvite[] {
    return this.#rows('invites');
  }

  selectWorkItems(): (BundleTicket & { member_user_id: string })[] {
    return this.#rows('tickets');
  }

  /** By member and date. Null when the store can't be read: a report must not take that for idle members. */
  selectMemberDays({
    memberUserIds,
    fromDate,
  }: {
    memberUserIds: readonly string[];
    fromDate: string;
  }): MemberDay[] | null {
    const { data } = this.#file.read(null, (sql) =>
      sql.memberDays.all(JSON.stringify(memberUserIds), fromDate),
    );
    return (
      (data as MemberDay[] | null)?.map((day) => ({
        ...day,
        done_ready: day.done_ready === null ? null : Boolean(day.done_ready),
        done: listOf(parseJson(day.done)) as BundleDoneEntry[],
        has_blocks: Boolean(day.has_blocks),
      })) ?? null
    );
  }

  /** A member's latest time zone, and when their last bundle was staged. Null where the store holds none. */
  selectNewestDay(memberUserId: string): NewestDay | null {
    const [day] = this.#rows<NewestDay>('newestDay', { member: memberUserId });
    return day?.staged_at ? day : null;
  }
}

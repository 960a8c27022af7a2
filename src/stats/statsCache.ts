import { setImmediate as nextTurn } from 'node:timers/promises';
import { HELD_DAYS, ONE_DAY_MS } from '@workmosaic/shared';
import type {
  BlockHistory,
  StatsPage,
  StatsRange,
  StatsSnapshot,
  TimelinePart,
} from '../bridge/channels/blocking.ts';
import type { BlockRow, TaskEventRow, UnblockDay } from '../bridge/storeRows.ts';
import type { ReadResult } from '../storage/index.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import { byText } from '../utils/byText.ts';
import { formatDayInTz } from '../utils/dayInTz.ts';
import type { BlockStore } from './blockStore.ts';
import { MonthResults, monthOf } from './monthResults.ts';
import { mayUseOwnRows } from './signedInUser.ts';
import type { TaskEventStore } from './taskEventStore.ts';
import { newestFirst, TaskWindow } from './taskWindow.ts';

/** These caps only hold back a runaway writer: every part of the cache promises all of its days. */
export const BLOCK_ROW_CAP = 30_000;
export const TASK_ROW_CAP = 30_000;
/** Ninety busy days read in one go would hold up the whole process for a fifth of a second. */
const DAYS_AT_ONCE = 3;
/** The rows in one part of the timeline. They cover a few days, and are read and sent in some milliseconds. */
const PART_ROWS = 400;

export interface StatsCacheDeps {
  authManager: {
    ensureValidToken(): Promise<boolean>;
    getSession(): { user?: { id?: string } | null } | null;
    isSessionDead?(): boolean;
  } | null;
  taskEventStore: Pick<TaskEventStore, 'selectHotWindow' | 'selectRange' | 'selectPage'> | null;
  blockStore: Pick<
    BlockStore,
    | 'ensureUser'
    | 'isOpen'
    | 'selectHotWindow'
    | 'selectRange'
    | 'selectPage'
    | 'selectUnblockDays'
    | 'countAll'
  > | null;
  /** The person's time zone; the computer's without it. */
  getTimezone: () => string;
  now?: () => number;
}

/** The answer without a store. */
const EMPTY_READ: Readonly<ReadResult<never[]>> = Object.freeze({ data: [], error: null });

/** Writes that arrived while a prime waited for the account or read. */
interface Queues {
  blocks: BlockRow[];
  tasks: TaskEventRow[];
  removedTasks: TaskEventRow[];
  unblockDays: UnblockDay[];
  lifetime: number;
  tail: readonly TaskEventRow[] | null;
}

interface Prime {
  done: Promise<void>;
  queues: Queues;
}

/**
 * The signed-in person's last 90 days in memory, so that a page gets them at once: read once, then kept in step by
 * whoever writes to the stores.
 */
export class StatsCache {
  readonly #deps: StatsCacheDeps;
  #blockEvents: BlockRow[] = [];
  readonly #tasks = new TaskWindow();
  #unblockDays: UnblockDay[] = [];
  #lifetimeCount = 0;
  /** Blocks that were read, and so counted, before their writer told of them. */
  #countedAhead = 0;
  /** Whose rows a prime has read; null before the first. */
  #primedFor: string | null = null;
  #prime: Prime | null = null;
  readonly #months = new MonthResults<StatsRange>();
  /** How often the timeline has changed. The pages hear of each change, and count with it. */
  #revision = 0;

  constructor(deps: StatsCacheDeps) {
    this.#deps = deps;
  }

  get isPrimed(): boolean {
    return this.#primedFor !== null && this.#primedFor === this.#sessionUserId();
  }

  // Reading

  /**
   * All that is in memory, or nothing once its person is no longer signed in. The lists are the cache's own: copy
   * what you keep.
   */
  getSnapshot(): Omit<StatsSnapshot, 'userId'> {
    const { isPrimed } = this;
    if (this.#primedFor !== null && !isPrimed) {
      return { blockEvents: [], taskEvents: [], unblockDays: [], lifetimeCount: 0, isPrimed };
    }
    return {
      blockEvents: this.#blockEvents,
      taskEvents: this.#tasks.rows,
      unblockDays: this.#unblockDays,
      lifetimeCount: this.#lifetimeCount,
      isPrimed,
    };
  }

  /**
   * Fills the cache, once for all who ask meanwhile. Without a valid session it stays unprimed and a later call
   * tries again; a store that can't be read makes it fail.
   */
  prime(): Promise<void> {
    if (this.isPrimed) return Promise.resolve();
    if (this.#prime) return this.#prime.done;
    const prime: Prime = { done: Promise.resolve(), queues: emptyQueues() };
    this.#prime = prime;
    prime.done = this.#runPrime(prime);
    return prime.done;
  }

  async #runPrime(prime: Prime): Promise<void> {
    const session = await this.#checkSession().catch((error: unknown) => {
      // Left in flight, this prime would be every later caller's answer.
      if (this.#prime === prime) this.#prime = null;
      throw error;
    });
    const sinceMs = this.#now() - HELD_DAYS * ONE_DAY_MS;
    const tasks = 'error' in session ? EMPTY_READ : await this.#readTasks(prime, session.userId, sinceMs);
    // The cache was cleared while this waited: whoever is signed in now gets a prime of their own.
    if (this.#prime !== prime) return this.prime();
    // What was queued is in the stores: a prime that reads them merges it, and after one that doesn't it is void.
    this.#prime = null;
    if ('error' in session) {
      logAppError('stats_prime_blocked', { reason: session.error });
      return;
    }
    if (session.userId !== this.#sessionUserId()) return this.prime();
    this.#fill(session.userId, sinceMs, tasks, prime.queues);
  }

  /** The newest days first, a few in each turn of the event loop. What changes meanwhile is queued. */
  async #readTasks(prime: Prime, userId: string, sinceMs: number): Promise<ReadResult<TaskEventRow[]>> {
    const { taskEventStore } = this.#deps;
    if (!taskEventStore) return EMPTY_READ;
    const rows: TaskEventRow[] = [];
    let beforeIso: string | undefined;
    for (let fromMs = this.#now(); fromMs > sinceMs && rows.length < TASK_ROW_CAP; ) {
      fromMs = Math.max(sinceMs, fromMs - DAYS_AT_ONCE * ONE_DAY_MS);
      const sinceIso = isoOf(fromMs);
      const limit = TASK_ROW_CAP - rows.length;
      const { data, error } = taskEventStore.selectHotWindow({ userId, sinceIso, beforeIso, limit });
      if (error) return { data: [], error };
      for (const row of data) rows.push(row);
      beforeIso = sinceIso;
      await nextTurn();
      if (this.#prime !== prime) break;
    }
    return { data: rows, error: null };
  }

  /** Reads the rest and merges it all in one go. */
  #fill(userId: string, sinceMs: number, tasks: ReadResult<TaskEventRow[]>, queues: Queues): void {
    throwFirst([{ leg: 'task_events_sqlite', name: 'task_events', ...tasks }]);
    const { blocks, days, count } = this.#readBlocks(userId, sinceMs);

    const counted = new Set(blocks.data.map(({ id }) => id));
    const countedInQueue = queues.blocks.filter(({ id }) => counted.has(id)).length;
    this.#blockEvents = mergeById(blocks.data, queues.blocks);
    this.#tasks.reset(mergeById(tasks.data, queues.tasks));
    this.#unblockDays = days.data.slice(0, HELD_DAYS);
    this.#trimBlocks('prime', blocks.data.length);
    this.#trimTasks('prime', tasks.data.length);
    this.#lifetimeCount = count.data + Math.max(0, queues.lifetime - countedInQueue);
    this.#countedAhead = 0;
    if (queues.tail) this.#applyTail(queues.tail);
    for (const { id } of queues.removedTasks) this.#tasks.remove(id);
    for (const row of queues.unblockDays) this.#applyUnblockDay(row);
    this.#primedFor = userId;
  }

  #readBlocks(userId: string, sinceMs: number) {
    const blockStore = this.#blockStoreOf(userId);
    const blocks =
      blockStore?.selectHotWindow({ sinceIso: isoOf(sinceMs), limit: BLOCK_ROW_CAP }) ?? EMPTY_READ;
    const days =
      blockStore?.selectUnblockDays({ fromDate: this.#dayOf(sinceMs), toDate: '9999-12-31' }) ?? EMPTY_READ;
    const count = blockStore?.countAll() ?? { data: 0, error: null };
    throwFirst([
      { leg: 'blocks_sqlite', name: 'blocks', ...blocks },
      { leg: 'unblock_days', name: 'unblock_days', ...days },
      { leg: 'count', name: 'count', ...count },
    ]);
    return { blocks, days, count };
  }

  /** Straight from the store: the cache would first read 90 days of the timeline, which nobody asked for. */
  async fetchBlockHistory(): Promise<BlockHistory> {
    const session = await this.#checkSession();
    if ('error' in session) throw new Error(session.error);
    const { userId } = session;
    const { blocks, days, count } = this.#readBlocks(userId, this.#now() - HELD_DAYS * ONE_DAY_MS);
    return {
      blockEvents: blocks.data,
      unblockDays: days.data.slice(0, HELD_DAYS),
      lifetimeCount: count.data,
      userId,
    };
  }

  /** Some of the timeline's last 90 days, straight from the store: the newest rows, or those before an instant. */
  async fetchTimelinePart({
    since,
    before,
    revision,
  }: TimelinePart): Promise<Partial<Omit<StatsSnapshot, 'userId'>>> {
    const session = await this.#checkSession();
    if ('error' in session) {
      logAppError('stats_prime_blocked', { reason: session.error });
      return { isPrimed: false };
    }
    const known = { isPrimed: true, revision: this.#revision };
    if (revision === this.#revision) return { ...known, isUnchanged: true };
    const oldest = isoOf(this.#now() - HELD_DAYS * ONE_DAY_MS);
    const sinceIso = since && since > oldest ? since : oldest;
    const limit = since ? TASK_ROW_CAP : PART_ROWS + 1;
    const read =
      this.#deps.taskEventStore?.selectHotWindow({
        userId: session.userId,
        sinceIso,
        beforeIso: before,
        limit,
      }) ?? EMPTY_READ;
    throwFirst([{ leg: 'task_events_sqlite', name: 'task_events', ...read }]);
    if (since || read.data.length < limit) {
      return { ...known, taskEvents: read.data, since: sinceIso, hasOlder: sinceIso > oldest };
    }
    // The next part begins before the last row: rows that began together must not be torn apart.
    const next = read.data[PART_ROWS].occurred_at;
    const taskEvents = read.data.filter(({ occurred_at }) => occurred_at > next);
    return { ...known, taskEvents, since: taskEvents.at(-1)?.occurred_at ?? oldest, hasOlder: true };
  }

  /** Months before the window. An answer without an error is kept under its key until a row of the month changes. */
  async fetchRange({
    from,
    to,
    cacheKey,
  }: {
    from: string;
    to: string;
    cacheKey?: string;
  }): Promise<StatsRange> {
    const known = cacheKey ? this.#months.get(monthKey(this.#sessionUserId(), cacheKey)) : undefined;
    if (known) return known;
    const session = await this.#checkSession();
    if ('error' in session) return { blockEvents: [], taskEvents: [], unblockDays: [], error: session.error };
    const { userId } = session;
    const blockStore = this.#blockStoreOf(userId);
    const range = { fromIso: from, toIso: to };
    const blocks = blockStore?.selectRange(range) ?? EMPTY_READ;
    const tasks = this.#deps.taskEventStore?.selectRange({ userId, ...range }) ?? EMPTY_READ;
    // The ledger knows days, both included; in the person's zone the range's last moment names the last one.
    const fromDate = this.#dayOf(Date.parse(from));
    const toDate = this.#dayOf(Date.parse(to) - 1);
    const days = blockStore?.selectUnblockDays({ fromDate, toDate }) ?? EMPTY_READ;
    const error = blocks.error ?? tasks.error ?? days.error;
    const result: StatsRange = {
      blockEvents: blocks.data,
      taskEvents: tasks.data,
      unblockDays: days.data,
      error: error?.message ?? null,
    };
    if (cacheKey && !error) this.#months.set(monthKey(userId, cacheKey), result);
    return result;
  }

  /** Rows strictly before an instant, newest first. */
  async fetchPage({
    table,
    before,
    limit = 100,
  }: {
    table: string;
    before: string;
    limit?: number;
  }): Promise<StatsPage> {
    if (table !== 'block_events' && table !== 'task_events') {
      return { rows: [], error: `invalid table: ${table}` };
    }
    const session = await this.#checkSession();
    if ('error' in session) return { rows: [], error: session.error };
    const { userId } = session;
    const page = { beforeIso: before, limit };
    const { data, error } =
      (table === 'task_events'
        ? this.#deps.taskEventStore?.selectPage({ userId, ...page })
        : this.#blockStoreOf(userId)?.selectPage(page)) ?? EMPTY_READ;
    return { rows: data, error: error?.message ?? null };
  }

  invalidateColdMonth(month: string): void {
    this.#months.drop(monthKey(this.#sessionUserId(), month));
  }

  clear(): void {
    this.#revision += 1;
    this.#blockEvents = [];
    this.#tasks.reset([]);
    this.#unblockDays = [];
    this.#lifetimeCount = 0;
    this.#countedAhead = 0;
    this.#primedFor = null;
    this.#prime = null;
    this.#months.clear();
  }

  // Following the stores. Call these only for what was written.

  appendBlockEvent(row: BlockRow): void {
    this.invalidateColdMonth(monthOf(row));
    if (this.#prime) {
      this.#prime.queues.blocks.push(row);
    } else if (this.#blockEvents.some(({ id }) => id === row.id)) {
      this.#countedAhead += 1;
    } else {
      this.#blockEvents.unshift(row);
      this.#trimBlocks('append');
    }
  }

  /** Has to be called with every `appendBlockEvent`. */
  incrementLifetime(): void {
    if (this.#prime) this.#prime.queues.lifetime += 1;
    else if (this.#countedAhead > 0) this.#countedAhead -= 1;
    else this.#lifetimeCount += 1;
  }

  /** Adds a row, or shows it anew after it was renamed or annotated. */
  appendTaskEvent(row: TaskEventRow): void {
    this.#revision += 1;
    this.invalidateColdMonth(monthOf(row));
    if (this.#prime) this.#prime.queues.tasks.push(row);
    // Before the first prime nobody reads the cache, and the prime reads this row from the store.
    else if (this.#primedFor !== null && this.#tasks.put(row)) this.#trimTasks('append');
  }

  removeTaskEvent(row: TaskEventRow): void {
    this.#revision += 1;
    if (!row.id) return;
    this.invalidateColdMonth(monthOf(row));
    if (this.#prime) this.#prime.queues.removedTasks.push(row);
    else this.#tasks.remove(row.id);
  }

  /** Replaces all rows that are still being derived. */
  replaceTaskTail(_userId: string | null, tailRows: readonly TaskEventRow[]): void {
    this.#revision += 1;
    const tail = Array.isArray(tailRows) ? tailRows : [];
    for (const month of new Set(tail.map(monthOf))) this.invalidateColdMonth(month);
    if (this.#prime) this.#prime.queues.tail = tail;
    else this.#applyTail(tail);
  }

  upsertUnblockDay(row: UnblockDay): void {
    if (!row.local_date) return;
    this.invalidateColdMonth(monthOf(row));
    if (this.#prime) this.#prime.queues.unblockDays.push(row);
    else this.#applyUnblockDay(row);
  }

  #applyTail(tailRows: readonly TaskEventRow[]): void {
    this.#tasks.replaceTail(tailRows);
    this.#trimTasks('tail_replace');
  }

  #applyUnblockDay(row: UnblockDay): void {
    const index = this.#unblockDays.findIndex(({ local_date }) => local_date === row.local_date);
    if (index >= 0) {
      this.#unblockDays[index] = row;
    } else {
      this.#unblockDays = [...this.#unblockDays, row]
        .sort((a, b) => byText(b.local_date, a.local_date))
        .slice(0, HELD_DAYS);
    }
  }

  #trimBlocks(reason: string, sourceCount = this.#blockEvents.length): void {
    if (this.#blockEvents.length > BLOCK_ROW_CAP) this.#blockEvents.length = BLOCK_ROW_CAP;
    if (sourceCount < BLOCK_ROW_CAP) return;
    const last = this.#blockEvents.at(-1);
    logFullWindow('stats_block_window_truncated', reason, BLOCK_ROW_CAP, sourceCount, last);
  }

  #trimTasks(reason: string, sourceCount = this.#tasks.length): void {
    const last = this.#tasks.cutTo(TASK_ROW_CAP);
    if (sourceCount < TASK_ROW_CAP) return;
    logFullWindow('stats_task_window_truncated', reason, TASK_ROW_CAP, sourceCount, last);
  }

  // Whose rows

  async #checkSession(): Promise<{ userId: string } | { error: string }> {
    if (!(await mayUseOwnRows(this.#deps.authManager))) return { error: 'not_authenticated' };
    const userId = this.#sessionUserId();
    return userId === null ? { error: 'no_user_id' } : { userId };
  }

  #sessionUserId(): string | null {
    return this.#deps.authManager?.getSession()?.user?.id || null;
  }

  /** The block store on this person's file. Null while it stays open on somebody else's. */
  #blockStoreOf(userId: string): StatsCacheDeps['blockStore'] {
    const { blockStore } = this.#deps;
    return blockStore?.ensureUser(userId) || blockStore?.isOpen() === false ? blockStore : null;
  }

  #dayOf(instantMs: number): string {
    return formatDayInTz(new Date(instantMs), this.#deps.getTimezone());
  }

  #now(): number {
    return this.#deps.now?.() ?? Date.now();
  }
}

function emptyQueues(): Queues {
  return { blocks: [], tasks: [], removedTasks: [], unblockDays: [], lifetime: 0, tail: null };
}

function throwFirst(
  reads: readonly { leg: string; name: string; error: { message: string } | null }[],
): void {
  const failed = reads.find(({ error }) => error !== null);
  if (!failed?.error) return;
  const { message } = failed.error;
  // A page may still ask while the program ends.
  if (message !== 'sqlite_closed') logAppError('stats_prime_failed', { leg: failed.leg, message });
  throw new Error(`prime ${failed.name}: ${message}`);
}

/** Of a row that was both read and queued, the queued version is newer. */
function mergeById<Row extends { id: string; occurred_at: string }>(
  read: readonly Row[],
  queued: readonly Row[],
): Row[] {
  if (queued.length === 0) return [...read];
  const rows = new Map(read.map((row) => [row.id, row]));
  for (const row of queued) rows.set(row.id, row);
  return newestFirst([...rows.values()]);
}

function isoOf(instantMs: number): string {
  return new Date(instantMs).toISOString();
}

/**
 * Reaching the cap is reported like passing it: a read that gave just so many rows was cut by its own limit, and
 * their number can't tell.
 */
function logFullWindow(
  event: string,
  reason: string,
  cap: number,
  sourceCount: number,
  last: { local_date: string | null } | undefined,
): void {
  logAppError(event, { reason, cap, window_rows: sourceCount, oldest_kept: last?.local_date ?? null });
}

/** The person is part of the key, so that nobody gets another's months while the account changes. */
function monthKey(userId: string | null, month: string): string {
  return `${userId} ${month}`;
}

import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import {
  DEFAULT_DAILY_QUOTA,
  daysBetweenKeys,
  isRecord,
  type Settings,
  shiftDateKey,
} from '@workmosaic/shared';
import type { StatsEvent } from '../bridge/statsEvents.ts';
import type { BlockRow, TaskEventRow } from '../bridge/storeRows.ts';
import type { NewTaskEventRow, TimelineSyncResult } from '../stats/index.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import { formatDayInTz, resolveTimezone } from '../utils/dayInTz.ts';
import type { Timers } from '../utils/timers.ts';
import type { PushTarget, SurroundingServices } from './collaborators.ts';
import type {
  BlockFired,
  Command,
  CommandResult,
  DispatchContext,
  SettingsUpdate,
  TaskInferred,
  TaskTimelineSync,
} from './commands.ts';
import { countDays, countedBefore, lastOverspent, withDay } from './spentDays.ts';
import { StoreGateway } from './storeGateway.ts';
import { writeFailureReason } from './writeFailureReason.ts';

/** Blocks on one local day from which on the error log notes an unusual day. Never a cap. */
const BLOCK_RATE_HIGH_PER_DAY = 500;
const BLOCK_RETRY_MS = 30_000;
/** How SQLite tells of a disk that is full, or of a file that it can't open for now. */
const PASSING_FAILURE = /disk|locked|sqlite_unavailable/;
const SIGNED_OUT = 'not_authenticated';
/** What pages attach to an update for their own use. */
const PAGE_LABELS = new Set(['_priority', '_source']);

/** What the router needs of the settings manager that owns it. */
export interface RoutedSettings {
  getSettings(): Settings;
  /** Memory at once, the file and the account's row behind it. */
  change(changes: Partial<Settings>): Promise<BackendWriteResult>;
  /** False from the moment the computer wakes until the account's row was read: the streak may have gone on elsewhere. */
  knowsAccountRow(): boolean;
}

export interface BackendWriteResult {
  success: boolean;
  error?: string;
  synced_fields?: string[];
}

interface CommandRouterNeeds {
  settingsManager: RoutedSettings;
  services: SurroundingServices;
  getMainWindow(): PushTarget | null;
  now(): number;
  timers: Timers;
}

/**
 * The one road of every write that memory, file, backend, windows and extensions must all follow. Each command
 * changes memory before its first wait, so a sender sees the result as soon as it has dispatched.
 */
export class CommandRouter {
  readonly #settingsManager: RoutedSettings;
  readonly #services: SurroundingServices;
  readonly #getMainWindow: () => PushTarget | null;
  readonly #stores: StoreGateway;
  readonly #now: () => number;
  readonly #timers: Timers;
  /** Counts the switches of account. */
  #transitions = 0;
  #rolloverInProgress = false;
  #transitionPending = false;
  #rateHighLoggedDay: string | null = null;

  constructor(needs: CommandRouterNeeds) {
    this.#settingsManager = needs.settingsManager;
    this.#services = needs.services;
    this.#getMainWindow = needs.getMainWindow;
    this.#stores = new StoreGateway(needs.services);
    this.#now = needs.now;
    this.#timers = needs.timers;
  }

  /** Refuses every command until `endTransition`: none may land on the row of the account that comes next. */
  beginTransition(): void {
    this.#transitionPending = true;
    this.#transitions++;
    console.log('[CommandRouter] transition begin — dispatch gated');
  }

  endTransition(): void {
    this.#transitionPending = false;
    console.log('[CommandRouter] transition end — dispatch resumed');
  }

  get isTransitionPending(): boolean {
    return this.#transitionPending;
  }

  async dispatch(command: Command, context: DispatchContext = {}): Promise<CommandResult | undefined> {
    if (typeof command?.type !== 'string') {
      console.warn('[CommandRouter] Ignored a command without a type');
      return undefined;
    }
    if (this.#transitionPending) {
      console.log(`[CommandRouter] ${command.type} refused: an account switch is under way`);
      return { ok: false, reason: 'transition_pending' };
    }
    switch (command.type) {
      case 'SETTINGS_UPDATE':
        this.#updateSettings(command, context);
        return undefined;
      case 'BLOCK_FIRED':
        this.#countBlock(command, context);
        return undefined;
      case 'USE_UNBLOCK':
        this.#spendUnblock(context);
        return undefined;
      case 'DAY_ROLLOVER':
        this.#rollDay(context);
        return undefined;
      case 'TASK_TIMELINE_SYNC':
        return this.#syncTimeline(command);
      case 'TASK_INFERRED':
        await this.#insertTasks(command);
        return undefined;
      default:
        console.warn('[CommandRouter] Unknown command:', (command as { type: string }).type);
        return undefined;
    }
  }

  // --- settings -----------------------------------------------------------------------------------------------

  #updateSettings({ updates }: SettingsUpdate, context: DispatchContext): void {
    const changes = settingsWithoutLabels(updates);
    if (changes === null) {
      console.warn('[CommandRouter] SETTINGS_UPDATE without updates');
      return;
    }
    this.#change(changes, context, (reason) => logAppError('settings_write_failed', { reason }));
  }

  /** Memory, file, the account's row, windows and extensions. It stands where the row refuses it. */
  #change(changes: Partial<Settings>, context: DispatchContext, logRefusal: (reason: string) => void): void {
    void this.#settingsManager.change(changes).then(({ error }) => {
      if (!error) return;
      const reason = writeFailureReason(error);
      logRefusal(reason);
      if (reason !== SIGNED_OUT)
        console.warn('[CommandRouter] Settings not sent:', Object.keys(changes).join(', '), error);
    });
    this.broadcastSettings(changes, context);
  }

  /** Tells the main window, then every extension but the one that the change came from. */
  broadcastSettings(
    changes: Partial<Settings>,
    { originSocketId = null }: DispatchContext = {},
    toExtensions: Partial<Settings> | null = changes,
  ): void {
    const { localServer } = this.#services;
    const server = localServer?.isRunning ? localServer : null;
    try {
      if (server) server._notifyWindowsOfSettings(changes);
      else this.#getMainWindow()?.push('settings-changed', changes);
    } catch (error) {
      console.error('[CommandRouter] Could not tell the window about settings:', error);
    }
    try {
      server?.broadcastSettingsChange(originSocketId, toExtensions);
    } catch (error) {
      console.error('[CommandRouter] Could not tell the extensions about settings:', error);
    }
  }

  // --- blocks and unblocks ------------------------------------------------------------------------------------

  #countBlock(command: BlockFired, context: DispatchContext): void {
    if (!command.source) {
      console.warn('[CommandRouter] BLOCK_FIRED without a source');
      return;
    }
    // Just after midnight or a sign-in the counter is still another day's, and the next check would clear it.
    this.#rollDay({});
    const today = this.#today();
    const firedToday = (this.#settingsManager.getSettings().today_blocked_count ?? 0) + 1;
    if (firedToday >= BLOCK_RATE_HIGH_PER_DAY && this.#rateHighLoggedDay !== today) {
      this.#rateHighLoggedDay = today;
      logAppError('block_row_rate_high', { day: today, fired_today: firedToday });
    }
    this.#change({ today_blocked_count: firedToday }, context, (reason) =>
      logAppError('block_event_write_failed', { kind: 'counter', reason }),
    );
    void this.#storeBlock(this.#blockRow(command, today));
  }

  #blockRow(command: BlockFired, today: string): BlockRow {
    return {
      id: command.id || randomUUID(),
      occurred_at: new Date(this.#now()).toISOString(),
      local_date: today,
      url: command.url || null,
      app_name: command.app_name || null,
      page_title: command.page_title || null,
      reason: command.reason || null,
      source: command.source,
      confidence: command.confidence ?? null,
      active_task_title: command.active_task_title || null,
      device_id: command.device_id || this.#services.deviceId?.getDeviceId() || null,
    };
  }

  async #storeBlock(row: BlockRow, isRetry = false): Promise<void> {
    try {
      const result = await this.#stores.insertBlockEvent(row);
      if (!result.success) {
        if (PASSING_FAILURE.test(result.error)) this.#storeBlockLater(row);
        if (isRetry) return;
        console.warn('[CommandRouter] Block row not stored:', result.error);
        const reason = writeFailureReason(result.error, 'insert_failed');
        logAppError('block_event_write_failed', { kind: 'insert', reason });
        return;
      }
      // The store knew the row already: a sender's retry, counted when it first came.
      if (result.changed === 0) return;
      this.#services.statsCache?.appendBlockEvent(row);
      this.#services.statsCache?.incrementLifetime();
      this.#pushStats({ kind: 'block_inserted', row });
    } catch (error) {
      console.warn('[CommandRouter] Block row not stored:', error);
      logAppError('block_event_write_failed', { kind: 'insert', reason: 'threw' });
    }
  }

  /**
   * A block is reported only once, so a failed write is repeated here: for the rest of the block's day, and never
   * under another account.
   */
  #storeBlockLater(row: BlockRow): void {
    const transitions = this.#transitions;
    this.#timers.after(BLOCK_RETRY_MS, () => {
      if (transitions === this.#transitions && row.local_date === this.#today())
        void this.#storeBlock(row, true);
    });
  }

  /** Also an answer while this device's ledger has none. */
  unblocksLeft(): number {
    return (
      this.#computeBlocksLeft() ?? this.#settingsManager.getSettings().blocks_left ?? DEFAULT_DAILY_QUOTA
    );
  }

  /** Puts the ledger's answer in place of whatever a pull or another account left in `blocks_left`. */
  refreshBlocksLeft(): void {
    const blocksLeft = this.#computeBlocksLeft();
    if (blocksLeft !== null && blocksLeft !== this.#settingsManager.getSettings().blocks_left)
      this.#showBlocksLeft(blocksLeft);
  }

  #computeBlocksLeft(): number | null {
    return this.#stores.computeBlocksLeft(this.#settingsManager.getSettings(), this.#now);
  }

  /** It stays on this device: each derives its own value from its ledger. */
  #showBlocksLeft(blocks_left: number, context?: DispatchContext): void {
    void this.#settingsManager.change({ blocks_left });
    this.broadcastSettings({ blocks_left }, context);
  }

  #spendUnblock(context: DispatchContext): void {
    const left = this.unblocksLeft();
    if (left <= 0) return;
    const noted = this.#noteUnblock(this.#settingsManager.getSettings().daily_quota ?? DEFAULT_DAILY_QUOTA);
    this.#showBlocksLeft((noted ? this.#computeBlocksLeft() : null) ?? left - 1, context);
  }

  #noteUnblock(dailyQuota: number): boolean {
    const localDate = this.#today();
    const result = this.#stores.noteUnblock({ localDate, dailyQuota });
    if (!result.success) {
      console.warn('[CommandRouter] Unblock not stored:', result.error);
      const reason = writeFailureReason(result.error);
      logAppError('block_event_write_failed', { kind: 'unblock', reason });
      return false;
    }
    const { unblocksUsed: unblocks_used } = result;
    // The store's file isn't open yet: the unblock is kept until it is, and nobody knows the day's count until then.
    if (unblocks_used === null) return false;
    const row = { local_date: localDate, unblocks_used, daily_quota: dailyQuota };
    this.#services.statsCache?.upsertUnblockDay(row);
    this.#pushStats({ kind: 'unblock_day_updated', row });
    return true;
  }

  // --- the day ------------------------------------------------------------------------------------------------

  #rollDay(context: DispatchContext): void {
    // A listener of the change below may ask again before the first round has ended.
    if (this.#rolloverInProgress) return;
    this.#rolloverInProgress = true;
    try {
      // From this comparison to the write of the new day nothing waits, so no two checks see the old day.
      const settings = this.#settingsManager.getSettings();
      const today = this.#today();
      const lastDay = settings.last_active_day;
      if (lastDay === today) return;
      const changes: Partial<Settings> = {
        blocks_left: this.#computeBlocksLeft() ?? settings.daily_quota ?? DEFAULT_DAILY_QUOTA,
        today_blocked_count: 0,
        last_active_day: today,
      };
      // A later date than today's isn't over yet, or was left by a wrong clock.
      const isOver = lastDay !== null && lastDay < today;
      let spent_days = settings.spent_days ?? {};
      if (isOver) spent_days = withDay(spent_days, lastDay, this.#wasWithinAllowance(lastDay, settings));
      if (this.#settingsManager.knowsAccountRow()) {
        const counted = countDays(settings.streak ?? 0, spent_days);
        spent_days = counted.days;
        changes.streak = counted.streak;
      }
      void this.#settingsManager.change({ spent_days });
      this.#change(changes, context, logUnsentDay);
    } finally {
      this.#rolloverInProgress = false;
    }
  }

  #wasWithinAllowance(date: string, settings: Settings): boolean {
    const quota = settings.daily_quota ?? DEFAULT_DAILY_QUOTA;
    const day = this.#stores.getUnblockDay(date);
    return day ? day.unblocks_used < (day.daily_quota ?? quota) : (settings.blocks_left ?? quota) > 0;
  }

  /**
   * Counts the days that waited for the account's row, which has just been read. `accountDay` is the last day that any
   * device has begun: whichever began it has counted those before.
   */
  countSpentDays(accountDay: string | null): void {
    const settings = this.#settingsManager.getSettings();
    const { last_active_day: lastDay } = settings;
    let streak = settings.streak ?? 0;
    let days = settings.spent_days ?? {};
    // A day in the future was left by a wrong clock, and says nothing.
    if (accountDay !== null && accountDay <= shiftDateKey(this.#today(), 1)) {
      // The device that counted a day knows only of the unblocks that were spent there.
      const overspent = lastOverspent(days, accountDay);
      if (overspent) streak = Math.min(streak, daysBetweenKeys(overspent, accountDay) - 1);
      days = countedBefore(days, accountDay);
      // Another device's last day, which nobody has counted yet. No unblock was spent on it here.
      if (lastDay !== null && accountDay < lastDay) days = withDay(days, accountDay, true);
    }
    const counted = countDays(streak, days);
    const isSameStreak = counted.streak === (settings.streak ?? 0);
    if (isSameStreak && isDeepStrictEqual(counted.days, settings.spent_days ?? {})) return;
    // Also where another device has counted them all: here they would wait on, and count again.
    void this.#settingsManager.change({ spent_days: counted.days });
    if (isSameStreak) return;
    this.#change({ streak: counted.streak }, {}, logUnsentDay);
  }

  #today(): string {
    return formatDayInTz(new Date(this.#now()), resolveTimezone(this.#settingsManager.getSettings()));
  }

  // --- the timeline -------------------------------------------------------------------------------------------

  async #syncTimeline(command: TaskTimelineSync): Promise<CommandResult> {
    const freezeRows = Array.isArray(command.freeze) ? command.freeze : [];
    const tailRows = Array.isArray(command.tail) ? command.tail : [];
    const { userId } = command;
    let result: TimelineSyncResult;
    try {
      const watermarkMs = command.watermarkMs ?? null;
      result = await this.#stores.syncTimeline({ userId, freezeRows, tailRows, watermarkMs });
    } catch (error) {
      console.error('[CommandRouter] Timeline sync failed:', error);
      logAppError('task_event_write_failed', { source: 'timeline_sync', reason: 'threw' });
      return { ok: false, reason: 'threw' };
    }
    if (!result.success) {
      console.warn('[CommandRouter] Timeline sync refused:', result.error);
      const reason = writeFailureReason(result.error, 'sync_failed');
      logAppError('task_event_write_failed', { source: 'timeline_sync', reason });
      return { ok: false, reason };
    }

    const freezeInserted = result.freezeInserted ?? [];
    // Frozen rows go first: the new tail removes their unsettled forerunners.
    const inserted = new Set(freezeInserted);
    for (const row of freezeRows) if (inserted.has(row.id)) this.#showTask(row);
    if (command.pushTail !== false) {
      const rows = tailRows as TaskEventRow[];
      this.#services.statsCache?.replaceTaskTail(userId ?? null, rows);
      this.#pushStats({ kind: 'tasks_tail_replaced', rows, workNow: command.workNow });
    }
    return { ok: true, freezeInserted, watermarkAdvanced: result.watermarkAdvanced === true };
  }

  async #insertTasks({ events }: TaskInferred): Promise<void> {
    for (const row of Array.isArray(events) ? events : []) {
      try {
        const result = await this.#stores.insertTaskEvent(row);
        if (result.success) {
          this.#showTask(row);
          continue;
        }
        console.warn('[CommandRouter] Task row not stored:', result.error);
        const reason = writeFailureReason(result.error, 'insert_failed');
        logAppError('task_event_write_failed', { source: 'inferred', reason });
      } catch (error) {
        console.warn('[CommandRouter] Task row not stored:', error);
        logAppError('task_event_write_failed', { source: 'inferred', reason: 'threw' });
      }
    }
  }

  /** A frozen row gained its description, or the person's name for it. */
  noteTaskChanged(row: TaskEventRow): void {
    this.#showTask(row);
  }

  noteTaskDeleted(row: TaskEventRow): void {
    this.#services.statsCache?.removeTaskEvent(row);
    this.#pushStats({ kind: 'task_removed', id: row.id });
  }

  /** Cache and pages replace a row of the same id. A new row lacks what is only added later; they read it as null. */
  #showTask(newRow: NewTaskEventRow): void {
    const row = newRow as TaskEventRow;
    this.#services.statsCache?.appendTaskEvent(row);
    this.#pushStats({ kind: 'task_inserted', row });
  }

  #pushStats(event: StatsEvent): void {
    this.#getMainWindow()?.push('stats:event', event);
  }
}

/** Without an account there is no row, and every first start begins a day before anybody has signed in. */
function logUnsentDay(reason: string): void {
  if (reason !== SIGNED_OUT) logAppError('day_rollover_failed', { stage: 'persist' });
}

/** The settings among the updates, or null when there are none. */
function settingsWithoutLabels(updates: unknown): Partial<Settings> | null {
  if (!isRecord(updates)) return null;
  const entries = Object.entries(updates).filter(([key]) => !PAGE_LABELS.has(key));
  return entries.length > 0 ? (Object.fromEntries(entries) as Partial<Settings>) : null;
}

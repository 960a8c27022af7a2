import { ONE_MINUTE_MS } from '../time/durations.ts';
import { isScheduleActiveNow } from './schedule.ts';
import type { Break, CommonSettings } from './settings.ts';

export interface SettingsChange<S> {
  changes: Partial<S>;
  source: string;
}

export interface BlocksStatus {
  blocks_left: number;
  streak: number;
  today_blocked_count: number;
  weekly_blocked_count: number;
  lifetime_blocked_count: number;
}

/** The way from the settings to the backend, as the realtime subscriber reads it. */
export interface SettingsBackendTransport {
  isAuthenticated(): Promise<boolean>;
  currentUserId: string | null;
  getUserId(): Promise<string | null>;
  getSupabaseClient(): unknown;
}

/** Holds the live settings object; a client of the account adds where it is stored. */
export abstract class BaseSettingsManager<S extends CommonSettings = CommonSettings> {
  /** The live object: readers see a change at once, the store follows. */
  settings: S;
  supabaseTransport?: SettingsBackendTransport;
  readonly #listeners = new Set<(change: SettingsChange<S>) => void>();

  constructor() {
    this.settings = this.getDefaults();
  }

  /** A fresh object that shares nothing with any table. Runs during construction: it may use no member. */
  abstract getDefaults(): S;
  protected abstract migrateKeys(): Promise<void>;
  protected abstract loadAll(): Promise<S>;
  protected abstract setupExternalChangeListener(): void;
  abstract persistChanges(changes?: Partial<S>): Promise<void>;

  protected now(): number {
    return Date.now();
  }

  async initialize(): Promise<void> {
    await this.migrateKeys();
    this.settings = await this.loadAll();
    this.setupExternalChangeListener();
  }

  /** Clean-up of a whole object or of a delta; rules touch only the keys that it carries. */
  normalizeSettings<T extends Partial<S>>(settings: T): T {
    return settings;
  }

  getSettings(): S {
    return this.settings;
  }

  /** Memory at once, then the store; `silent` leaves the listeners out. */
  async update(changes: Partial<S>, options: { silent?: boolean } = {}): Promise<void> {
    const normalized = this.normalizeSettings(changes);
    Object.assign(this.settings, normalized);
    await this.persistChanges(normalized);
    if (!options.silent) this.fireChange(changes, 'update');
  }

  onChange(listener: (change: SettingsChange<S>) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  fireChange(changes: Partial<S>, source: string): void {
    for (const listener of this.#listeners) {
      try {
        listener({ changes, source });
      } catch (error) {
        console.error('[SETTINGS] Change listener failed:', error);
      }
    }
  }

  getStaticBlockList(): string[] {
    return this.settings.static_block_list ?? [];
  }

  getSubjectiveBlockList(): string[] {
    return this.settings.subjective_block_list ?? [];
  }

  isWithinSchedule(): boolean {
    return isScheduleActiveNow(this.settings.schedule, new Date(this.now()));
  }

  async startBreak(minutes: number): Promise<void> {
    const startMs = this.now();
    await this.#setBreak({
      start_time: startMs,
      end_time: startMs + minutes * ONE_MINUTE_MS,
      duration: minutes,
    });
  }

  async endBreak(): Promise<void> {
    await this.#setBreak(null);
  }

  async #setBreak(current: Break | null): Promise<void> {
    await this.update({ current_break: current } as Partial<S>);
  }

  /** The running break. A record whose end has passed is none, even while it still waits to be cleared. */
  getCurrentBreak(): Break | null {
    return this.getRemainingBreakTime() > 0 ? this.settings.current_break : null;
  }

  isOnBreak(): boolean {
    return this.getCurrentBreak() !== null;
  }

  /** Milliseconds left of the running break, 0 without one. */
  getRemainingBreakTime(): number {
    const endMs = this.settings.current_break?.end_time;
    return typeof endMs === 'number' ? Math.max(0, endMs - this.now()) : 0;
  }

  getBlocksStatus(): BlocksStatus {
    const { blocks_left, streak, today_blocked_count, weekly_blocked_count, lifetime_blocked_count } =
      this.settings;
    return { blocks_left, streak, today_blocked_count, weekly_blocked_count, lifetime_blocked_count };
  }
}

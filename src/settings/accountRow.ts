import { isRecord, messageOf, type Settings, SYNCABLE_FIELDS } from '@workmosaic/shared';
import type { BackendWriteResult, SurroundingServices } from '../commands/index.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import { accountKeysOf } from './accountKeys.ts';
import { readableSettings } from './settingsFromOutside.ts';

/** The two procedures of the account's settings row, through the data client. */
export interface SettingsBackend {
  rpc(
    procedure: string,
    args: Record<string, unknown>,
  ): PromiseLike<{ data: unknown; error: { message: string } | null }>;
}

/**
 * Tells a row from other ordinary answers, such as a maintenance message: read as a row, that would leave only
 * defaults.
 */
const isRow = (answer: unknown): answer is Partial<Settings> =>
  isRecord(answer) && SYNCABLE_FIELDS.some((key) => key in answer);

type Services = Pick<SurroundingServices, 'authManager'>;

interface Merge {
  /** All that changed but the lists. */
  changes: Partial<Settings>;
  /** Answers the lists of the row, as it is now, with the person's changes. Absent when no list was changed. */
  listsFor?(row: Partial<Settings>): Partial<Settings>;
  /** The settings in memory aren't the person's yet; such changes are refused. */
  isForeign: boolean;
}

/**
 * The account's settings on the backend. One request follows the other: a row that was read while a change was on its
 * way would undo it.
 */
export class AccountRow {
  readonly #services: Services;
  readonly #getBackend: () => SettingsBackend | null;
  #lastTurn: Promise<unknown> = Promise.resolve();

  constructor(services: Services, getBackend: () => SettingsBackend | null) {
    this.#services = services;
    this.#getBackend = getBackend;
  }

  sessionUserId(): string | null {
    return this.#services.authManager?.getSession()?.user?.id || null;
  }

  /** Null when the row can't be had. */
  read(userId: string): Promise<Partial<Settings> | null> {
    return this.#inTurn(async () => {
      if (!(await this.#services.authManager?.ensureValidToken())) return null;
      const backend = this.#getBackend();
      return backend && fetchRow(backend, userId);
    }).catch((error) => {
      pullFailed(error);
      return null;
    });
  }

  /** Merges the changes into the person's row. Never fails. */
  merge(userId: string | null, merge: Merge): Promise<BackendWriteResult> {
    return this.#inTurn(() => this.#send(userId, merge)).catch(refuse);
  }

  #inTurn<T>(request: () => Promise<T>): Promise<T> {
    const turn = this.#lastTurn.then(request);
    this.#lastTurn = turn.catch(() => undefined);
    return turn;
  }

  async #send(userId: string | null, { changes, listsFor, isForeign }: Merge): Promise<BackendWriteResult> {
    if (!(await this.#services.authManager?.ensureValidToken())) return refuse('Not authenticated');
    if (!userId) return refuse('No user ID');
    const backend = this.#getBackend();
    if (!backend) return refuse('No supabase client');
    if (!listsFor && Object.keys(changes).length === 0) return { success: true, synced_fields: [] };
    if (isForeign) return refuse("The account's settings are not loaded yet");
    let payload = changes;
    if (listsFor) {
      // The backend takes a list only whole, and another device may have changed it.
      const row = await fetchRow(backend, userId);
      if (!row) return refuse("Sync failed: the account's lists could not be read");
      payload = { ...changes, ...listsFor(row) };
    }
    if (this.sessionUserId() !== userId) return refuse('Another account is signed in');
    const { data, error } = await backend.rpc('merge_app_settings', { p_user_id: userId, p_data: payload });
    if (error) return refuse(`Sync failed: ${error.message}`);
    if (data && !isRow(data)) return refuse("Sync failed: the answer isn't a row of settings");
    return { success: true, synced_fields: Object.keys(payload) };
  }
}

const refuse = (reason: unknown): BackendWriteResult => ({ success: false, error: messageOf(reason) });

/** Null where there is none. Fails when it can't be had, and on an answer that is no row. */
async function fetchRow(backend: SettingsBackend, userId: string): Promise<Partial<Settings> | null> {
  const { data, error } = await backend.rpc('get_or_create_app_settings', {
    p_user_id: userId,
    p_canonical: true,
  });
  if (error) throw error;
  if (data && !isRow(data)) throw new Error("The answer isn't a row of settings");
  return data ? accountKeysOf(readableSettings(data)) : null;
}

export function pullFailed(error: unknown): void {
  console.error('[SettingsManager] settings pull failed:', error);
  logAppError('settings_pull_failed', { message: messageOf(error) });
}

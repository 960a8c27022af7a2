import { isRecord, messageOf, type Settings, SYNCABLE_FIELDS } from '@workmosaic/shared';
import type { BackendWriteResult } from '../commands/index.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import { accountKeysOf, backendPayload } from './accountKeys.ts';
import type { SettingsCollaborators } from './collaborators.ts';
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

/**
 * The account's settings on the backend. Every read and write is for the person it was asked for: when somebody
 * else is signed in by the time it is answered or has its turn, it is dropped.
 */
export class AccountRow {
  private readonly collaborators: SettingsCollaborators;
  private readonly getBackend: () => SettingsBackend | null;
  private writes: Promise<unknown> = Promise.resolve();
  private lastWriter: string | null = null;

  constructor(collaborators: SettingsCollaborators, getBackend: () => SettingsBackend | null) {
    this.collaborators = collaborators;
    this.getBackend = getBackend;
  }

  sessionUserId(): string | null {
    return this.collaborators.authManager?.getSession()?.user?.id || null;
  }

  /** Null when the row can't be had. */
  async read(userId: string): Promise<Partial<Settings> | null> {
    try {
      if (!(await this.collaborators.authManager?.ensureValidToken())) return null;
      const backend = this.getBackend();
      let writesSeen: unknown;
      let row: unknown;
      do {
        writesSeen = this.writes;
        // A row read before the person's own last edit has arrived would undo it.
        if (this.lastWriter === userId) await writesSeen;
        if (!backend || this.sessionUserId() !== userId) return null;
        const answer = await backend.rpc('get_or_create_app_settings', {
          p_user_id: userId,
          p_canonical: true,
        });
        if (answer.error) throw answer.error;
        row = answer.data;
      } while (this.writes !== writesSeen && this.lastWriter === userId);
      if (row && !isRow(row)) throw new Error("The answer isn't a row of settings");
      return row ? accountKeysOf(readableSettings(row)) : null;
    } catch (error) {
      pullFailed(error);
      return null;
    }
  }

  /**
   * Merges the changes into the person's row, behind every write asked for before. `isForeign` says that the settings
   * in memory aren't the person's yet; such changes are refused.
   */
  merge(userId: string | null, changes: Partial<Settings>, isForeign = false): Promise<BackendWriteResult> {
    // Copied now: the lists in memory may be another person's by the time the write has its turn.
    const payload = structuredClone(backendPayload(changes));
    const turn = this.writes.then(() => this.send(userId, payload, isForeign));
    this.writes = turn.catch(() => undefined);
    this.lastWriter = userId;
    return turn;
  }

  private async send(
    userId: string | null,
    payload: Partial<Settings>,
    isForeign: boolean,
  ): Promise<BackendWriteResult> {
    const refuse = (error: string): BackendWriteResult => ({ success: false, error });
    if (!(await this.collaborators.authManager?.ensureValidToken())) return refuse('Not authenticated');
    if (!userId) return refuse('No user ID');
    const backend = this.getBackend();
    if (!backend) return refuse('No supabase client');
    const synced_fields = Object.keys(payload);
    if (synced_fields.length === 0) return { success: true, synced_fields };
    if (isForeign) return refuse("The account's settings are not loaded yet");
    if (this.sessionUserId() !== userId) return refuse('Another account is signed in');
    const { data, error } = await backend.rpc('merge_app_settings', { p_user_id: userId, p_data: payload });
    if (error) return refuse(`Sync failed: ${error.message}`);
    if (isRecord(data) && data.error) return refuse('Sync failed: an error came as the answer');
    return { success: true, synced_fields };
  }
}

export function pullFailed(error: unknown): void {
  console.error('[SettingsManager] settings pull failed:', error);
  logAppError('settings_pull_failed', { message: messageOf(error) });
}

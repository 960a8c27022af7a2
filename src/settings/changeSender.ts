import type { Settings } from '@workmosaic/shared';
import { type BackendWriteResult, countDays } from '../commands/index.ts';
import {
  backendPayload,
  isAccountList,
  listIn,
  without,
  withoutCounters,
  withoutLists,
} from './accountKeys.ts';
import { pullFailed } from './accountRow.ts';
import type { AccountSettingsOwner, AccountSync } from './accountSync.ts';
import { editBetween } from './listEdits.ts';

/**
 * Sends the account's row what it lacks. Changes that it hasn't received are kept for their own account, and are sent
 * until the row has them.
 */
export class ChangeSender {
  readonly #owner: AccountSettingsOwner;
  readonly #sync: AccountSync;
  readonly #retryLater: () => void;

  constructor(owner: AccountSettingsOwner, sync: AccountSync, retryLater: () => void) {
    this.#owner = owner;
    this.#sync = sync;
    this.#retryLater = retryLater;
  }

  /**
   * Changes settings: memory at once, the file and the account's row behind it. What the row lacks is noted first, so
   * that the same write of the file tells of it. The answer is the row's; it never fails.
   */
  change(changes: Partial<Settings>): Promise<BackendWriteResult> {
    const owner = this.#owner;
    // Whoever is back takes over first what was changed while nobody was signed in: it is older.
    this.#sync.userInForce();
    const userId = this.#sync.row.sessionUserId();
    const payload = backendPayload(changes);
    this.#noteUnsent(userId, payload);
    Object.assign(owner.settings, changes);
    owner.fireChange(changes, 'command');
    void owner.persistChanges();
    const isForRow = Object.keys(payload).length > 0;
    return isForRow ? this.#send(userId, payload) : Promise.resolve({ success: true, synced_fields: [] });
  }

  /** Call it before the streak is cleared: until the row has heard of that, no pull brings the old one back. */
  noteStreakVoided(): void {
    const { settings } = this.#owner;
    settings.streak_voided_by = this.#sync.row.sessionUserId() ?? undefined;
    // The days until now belong to the streak that is given up.
    settings.spent_days = countDays(0, settings.spent_days ?? {}).days;
  }

  /** One key at a time: one that the backend refuses then holds up no other. */
  sendUnsent(): void {
    const userId = this.#sync.userInForce();
    if (!userId) return;
    for (const key of this.#sync.unsent.waiting(userId) as (keyof Settings)[]) {
      const changes = { [key]: this.#owner.settings[key] };
      this.#send(userId, changes).then(({ error }) => {
        if (error) console.warn('[SettingsManager] Changed settings not sent:', error);
        // Whatever a listener asked of the backend at the change failed as well: a staged recap is still staged.
        else this.#owner.fireChange(changes, 'sent');
      });
    }
  }

  /** Of lists, only what was added and removed. */
  #noteUnsent(userId: string | null, changes: Partial<Settings>): void {
    const [owner, sync] = [this.#owner, this.#sync];
    for (const key of Object.keys(changes).filter(isAccountList)) {
      const edit = editBetween(listIn(owner.settings, key), listIn(changes, key));
      if (edit) sync.unsent.noteEdit(userId, key, edit);
    }
    const values = withoutLists(changes);
    if (userId === null || sync.holdsSettingsOf(userId)) sync.unsent.note(userId, values);
    // A count that didn't start from the account's own numbers says nothing about the account.
    else sync.unsent.note(userId, withoutCounters(values), owner.normalizeSettings(owner.getDefaults()));
  }

  async #send(userId: string | null, changes: Partial<Settings>): Promise<BackendWriteResult> {
    const [owner, sync] = [this.#owner, this.#sync];
    const { unsent } = sync;
    // What the account counts may have gone on elsewhere, so that waits for the row.
    const sent = sync.knowsRow() ? changes : withoutCounters(changes);
    const sending = unsent.startSending(userId, Object.keys(sent));
    const listKeys = sending.map(([key]) => key).filter(isAccountList);
    const result = await sync.row.merge(userId, {
      changes: withoutLists(sent),
      isForeign: userId !== null && !sync.holdsSettingsOf(userId),
      ...(userId &&
        listKeys.length > 0 && {
          listsFor: (row) =>
            without(
              unsent.over(userId, owner.normalizeSettings({ ...row }), row),
              (key) => !listKeys.includes(key),
            ),
        }),
    });
    unsent.endSending(userId, sending, result.success);
    if (!result.success) {
      this.#retryLater();
      return result;
    }
    const isStreakReceived = sending.some(([key]) => key === 'streak');
    if (isStreakReceived && owner.settings.streak_voided_by === userId)
      delete owner.settings.streak_voided_by;
    if (userId && listKeys.length > 0) sync.readLists(userId, listKeys).catch(pullFailed);
    await owner.persistChanges();
    return result;
  }
}

import { isDeepStrictEqual } from 'node:util';
import { isRecord, type Settings } from '@workmosaic/shared';
import { isAccountList } from './accountKeys.ts';
import { joinEdits, type ListEdit, withEdit } from './listEdits.ts';
import { readableSettings } from './settingsFromOutside.ts';

/** Stands for an account's id with changes that were made while nobody was signed in. */
const SIGNED_OUT = '';

/**
 * The latest change of one setting. A newer change of the same setting is another object, by which it is recognised.
 * Of a list, only what was added and removed is kept.
 */
type Change = ({ readonly value: unknown } | { readonly edit: ListEdit }) & { isUnderWay: boolean };

export type Sending = readonly (readonly [key: string, change: Change])[];

const asList = (value: unknown): string[] => (Array.isArray(value) ? value : []);

/**
 * The account's value with the change. `value` is what is shown for the account, `stored` what its row holds. A stored
 * list that has the edit already stays as it is.
 */
function changed(change: Change, value: unknown, stored: unknown): unknown {
  if (!('edit' in change)) return structuredClone(change.value);
  const list = asList(stored);
  const isEdited = list.length > 0 && isDeepStrictEqual(withEdit(list, change.edit), list);
  return isEdited ? list : withEdit(asList(value), change.edit);
}

const joined = (earlier: Change | undefined, edit: ListEdit): Change => ({
  edit: earlier && 'edit' in earlier ? joinEdits(earlier.edit, edit) : edit,
  isUnderWay: false,
});

/**
 * The changed settings that an account's row on the backend hasn't received yet, each account's apart. They are
 * stored in the settings file, so that a change and its being unsent reach the disk in one write, but are never part
 * of the live settings, which the next person's windows are shown.
 */
export class UnsentChanges {
  readonly #accounts = new Map<string, Map<string, Change>>();

  /**
   * `defaults` are given when the account's own settings could not be read yet, and the person saw these in their
   * place. A value that equals its default is then no choice: it may come along with another one, as "no Lockdown"
   * does with "friendly".
   */
  note(userId: string | null, changes: Partial<Settings>, defaults?: Settings): void {
    const account = this.#changesOf(userId);
    for (const [key, value] of Object.entries(structuredClone(changes))) {
      const isDefault = defaults && isDeepStrictEqual(value, defaults[key as keyof Settings]);
      if (!isDefault || account.has(key)) account.set(key, { value, isUnderWay: false });
    }
  }

  noteEdit(userId: string | null, key: string, edit: ListEdit): void {
    const account = this.#changesOf(userId);
    account.set(key, joined(account.get(key), edit));
  }

  /**
   * The account's unsent settings, to replace those of its row or of the defaults that are shown without a row. `stored`
   * is the row as it is, where `row` has the values that are shown for it.
   */
  over(userId: string, row: Partial<Settings>, stored = row): Partial<Settings> {
    const entries = [...this.#changesOf(userId)].map(([key, change]) => [
      key,
      changed(change, row[key as keyof Settings], stored[key as keyof Settings]),
    ]);
    return Object.fromEntries(entries);
  }

  /** `over` for a row that was just read. Changes that the row has already are unsent no more. */
  overRead(userId: string, row: Partial<Settings>, stored = row): Partial<Settings> {
    const settings = this.over(userId, row, stored);
    for (const [key, value] of Object.entries(settings)) {
      const known = [row, stored].map((each) => each[key as keyof Settings]);
      if (known.some((each) => isDeepStrictEqual(value, each))) this.#changesOf(userId).delete(key);
    }
    return settings;
  }

  forget(userId: string, keys: readonly string[]): void {
    for (const key of keys) this.#changesOf(userId).delete(key);
  }

  /** What was changed after a sign-out belongs to who comes back to the same settings. */
  adoptSignedOut(userId: string): void {
    const account = this.#changesOf(userId);
    for (const [key, change] of this.#changesOf(SIGNED_OUT))
      account.set(key, 'edit' in change ? joined(account.get(key), change.edit) : change);
    this.forgetSignedOut();
  }

  forgetSignedOut(): void {
    this.#accounts.delete(SIGNED_OUT);
  }

  // --- sending ------------------------------------------------------------------------------------------------

  /** The keys whose changes aren't being sent yet. */
  waiting(userId: string): string[] {
    return [...this.#changesOf(userId)].flatMap(([key, { isUnderWay }]) => (isUnderWay ? [] : [key]));
  }

  startSending(userId: string | null, keys: readonly string[]): Sending {
    const sending = [...this.#changesOf(userId)].filter(([key]) => keys.includes(key));
    for (const [, change] of sending) change.isUnderWay = true;
    return sending;
  }

  endSending(userId: string | null, sending: Sending, isReceived: boolean): void {
    const account = this.#changesOf(userId);
    for (const [key, change] of sending) {
      change.isUnderWay = false;
      if (isReceived && account.get(key) === change) account.delete(key);
    }
  }

  // --- the settings file --------------------------------------------------------------------------------------

  get isEmpty(): boolean {
    return [...this.#accounts.values()].every(({ size }) => size === 0);
  }

  /** Each account's changes as the settings file keeps them: whole values, and of lists what was added and removed. */
  stored(): Record<string, { changed: object; added: object; removed: object }> {
    const parts = (account: Map<string, Change>, part: (change: Change) => unknown) =>
      Object.fromEntries(
        [...account].flatMap(([key, change]) => {
          const value = part(change);
          return value === undefined ? [] : [[key, value]];
        }),
      );
    return Object.fromEntries(
      [...this.#accounts]
        .filter(([, { size }]) => size > 0)
        .map(([id, account]) => [
          id,
          {
            changed: parts(account, (change) => ('value' in change ? change.value : undefined)),
            added: parts(account, (change) => ('edit' in change ? change.edit.added : undefined)),
            removed: parts(account, (change) => ('edit' in change ? change.edit.removed : undefined)),
          },
        ]),
    );
  }

  restore(stored: unknown): void {
    for (const [userId, account] of Object.entries(isRecord(stored) ? stored : {})) {
      if (!isRecord(account)) continue;
      const [values, added, removed] = [account.changed, account.added, account.removed].map((part) =>
        readableSettings(isRecord(part) ? part : {}),
      );
      const changes = this.#changesOf(userId);
      for (const [key, value] of Object.entries(values)) {
        // An earlier version stored whole lists. What they lack may have been added on another computer.
        if (isAccountList(key)) this.noteEdit(userId, key, { added: asList(value), removed: [] });
        else changes.set(key, { value, isUnderWay: false });
      }
      for (const key of Object.keys({ ...added, ...removed }) as (keyof Settings)[])
        this.noteEdit(userId, key, { added: asList(added[key]), removed: asList(removed[key]) });
    }
  }

  #changesOf(userId: string | null): Map<string, Change> {
    const id = userId ?? SIGNED_OUT;
    const account = this.#accounts.get(id) ?? new Map<string, Change>();
    this.#accounts.set(id, account);
    return account;
  }
}

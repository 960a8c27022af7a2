import { isDeepStrictEqual } from 'node:util';
import { isRecord, type Settings } from '@workmosaic/shared';
import { indexIgnoringCase } from './routedLists.ts';
import { readableSettings } from './settingsFromOutside.ts';

/** Stands for an account's id with changes that were made while nobody was signed in. */
const SIGNED_OUT = '';

/** One key as its latest change left it. Compared by identity: a newer change of the key is another object. */
interface Change {
  readonly value: unknown;
  /** True when the account's own list wasn't known: the value then holds only the items to add to it. */
  readonly isAddition: boolean;
  isUnderWay: boolean;
}

export type Sending = readonly (readonly [key: string, change: Change])[];

const aChange = (value: unknown, isAddition = false): Change => ({ value, isAddition, isUnderWay: false });

const withAdditions = (list: unknown, additions: unknown): string[] => {
  const known = Array.isArray(list) ? (list as string[]) : [];
  return [...known, ...(additions as string[]).filter((item) => indexIgnoringCase(known, item) < 0)];
};

/**
 * The changed settings that an account's row on the backend hasn't received yet, each account's apart. They are
 * stored in the settings file, so that a change and its being unsent reach the disk in one write, but are never part
 * of the live settings, which the next person's windows are shown.
 */
export class UnsentChanges {
  private readonly accounts = new Map<string, Map<string, Change>>();

  /**
   * `defaults` are given when the account's own settings could not be read yet, and the person saw these in their
   * place. A value that equals its default is then no choice: it may come along with another one, as "no Lockdown"
   * does with "friendly".
   */
  note(userId: string | null, changes: Partial<Settings>, defaults?: Settings): void {
    const account = this.changesOf(userId);
    for (const [key, value] of Object.entries(structuredClone(changes))) {
      const shown: unknown = defaults?.[key as keyof Settings];
      if (defaults && !account.has(key) && isDeepStrictEqual(value, shown)) continue;
      const isAddition = defaults !== undefined && Array.isArray(value) && !isWhole(account.get(key));
      if (!isAddition) {
        account.set(key, aChange(value));
        continue;
      }
      const added = value.filter((item) => !(Array.isArray(shown) && shown.includes(item)));
      if (added.length > 0) account.set(key, aChange(added, true));
      else account.delete(key);
    }
  }

  /** The account's unsent settings, to replace those of its row or of the defaults that are shown without a row. */
  over(userId: string, row: Partial<Settings>): Partial<Settings> {
    const entries = [...this.changesOf(userId)].map(([key, { value, isAddition }]) => [
      key,
      isAddition ? withAdditions(row[key as keyof Settings], value) : structuredClone(value),
    ]);
    return Object.fromEntries(entries);
  }

  /** `over` for a row that was just read. Changes that the row has already are unsent no more. */
  overRead(userId: string, row: Partial<Settings>): Partial<Settings> {
    const account = this.changesOf(userId);
    const settings = this.over(userId, row);
    for (const [key, value] of Object.entries(settings)) {
      if (isDeepStrictEqual(value, row[key as keyof Settings])) account.delete(key);
      else if (!isWhole(account.get(key))) account.set(key, aChange(structuredClone(value)));
    }
    return settings;
  }

  forget(userId: string, keys: readonly string[]): void {
    for (const key of keys) this.changesOf(userId).delete(key);
  }

  /** What was changed after a sign-out belongs to who comes back to the same settings. */
  adoptSignedOut(userId: string): void {
    for (const [key, change] of this.changesOf(SIGNED_OUT)) this.changesOf(userId).set(key, change);
    this.forgetSignedOut();
  }

  forgetSignedOut(): void {
    this.accounts.delete(SIGNED_OUT);
  }

  // --- sending ------------------------------------------------------------------------------------------------

  /**
   * The changes that aren't being sent yet, one key at a time: a key that the backend refuses then holds up no other.
   */
  waiting(userId: string): Partial<Settings>[] {
    const idle = [...this.changesOf(userId)].filter(([, { isUnderWay }]) => !isUnderWay);
    return idle.map(([key, { value }]) => ({ [key]: value }));
  }

  startSending(userId: string | null, keys: readonly string[]): Sending {
    const sending = [...this.changesOf(userId)].filter(([key]) => keys.includes(key));
    for (const [, change] of sending) change.isUnderWay = true;
    return sending;
  }

  endSending(userId: string | null, sending: Sending, isReceived: boolean): void {
    const account = this.changesOf(userId);
    for (const [key, change] of sending) {
      change.isUnderWay = false;
      if (isReceived && account.get(key) === change) account.delete(key);
    }
  }

  // --- the settings file --------------------------------------------------------------------------------------

  get isEmpty(): boolean {
    return [...this.accounts.values()].every(({ size }) => size === 0);
  }

  /**
   * Each account's changes as the settings file keeps them: whole values, and apart from these the items to add to a
   * list.
   */
  stored(): Record<string, { changed: object; added: object }> {
    const valuesOf = (account: Map<string, Change>, wanted: boolean) =>
      Object.fromEntries(
        [...account].flatMap(([key, { value, isAddition }]) => (isAddition === wanted ? [[key, value]] : [])),
      );
    return Object.fromEntries(
      [...this.accounts]
        .filter(([, { size }]) => size > 0)
        .map(([id, account]) => [id, { changed: valuesOf(account, false), added: valuesOf(account, true) }]),
    );
  }

  restore(stored: unknown): void {
    for (const [userId, account] of Object.entries(isRecord(stored) ? stored : {})) {
      if (!isRecord(account)) continue;
      for (const [values, isAddition] of [
        [account.changed, false],
        [account.added, true],
      ] as const) {
        const readable = readableSettings(isRecord(values) ? values : {});
        for (const [key, value] of Object.entries(readable)) {
          if (!isAddition || Array.isArray(value))
            this.changesOf(userId).set(key, aChange(value, isAddition));
        }
      }
    }
  }

  private changesOf(userId: string | null): Map<string, Change> {
    const id = userId ?? SIGNED_OUT;
    const account = this.accounts.get(id) ?? new Map<string, Change>();
    this.accounts.set(id, account);
    return account;
  }
}

function isWhole(change: Change | undefined): boolean {
  return change?.isAddition === false;
}

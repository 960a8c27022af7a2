import { type NoScanRow, type Settings, withoutWww } from '@workmosaic/shared';
import { isAppListed, isSameApp } from '../sensing/index.ts';
import {
  findNoScanRow,
  isInNoScanList,
  isUserNoScanRow,
  joinNoScanWithSync,
  restoreDefaultRows,
  userNoScanRow,
} from './noScanList.ts';
import {
  _canonicalStaticEntry,
  indexIgnoringCase,
  isWebsiteDomain,
  normalizeWebsiteInput,
  withoutStaticEntry,
} from './routedLists.ts';

type TextListKey = 'subjective_block_list' | 'static_block_list' | 'website_allowlist' | 'user_allowed_apps';

interface ListOwner {
  /** The object that the settings are kept in: it always has the present values. */
  readonly settings: Settings;
  _dispatchSettingsUpdate(updates: Partial<Settings>): Promise<void>;
  persistChanges(): Promise<void>;
}

/**
 * What the person always blocks and always allows. The account's lists change through the command router; of the
 * applications that blocking never scans, only the person's own follow the account.
 */
export class BlockLists {
  readonly #owner: ListOwner;

  constructor(owner: ListOwner) {
    this.#owner = owner;
  }

  /** Files and other devices may bring anything. */
  #listOf(key: TextListKey): string[] {
    return (this.#owner.settings[key] ?? []).filter((entry: unknown) => typeof entry === 'string');
  }

  #change(updates: Partial<Settings>): Promise<void> {
    return this.#owner._dispatchSettingsUpdate(updates);
  }

  /** False when there is nothing to change. */
  async #changeAny(updates: Partial<Settings>): Promise<boolean> {
    if (Object.keys(updates).length === 0) return false;
    await this.#change(updates);
    return true;
  }

  /** The lists that "Always block" changes to take back the person's own "Always allow" of the same. */
  #withoutAllowed(entry: string): Partial<Settings> {
    const isSame = (name: string | undefined) =>
      name !== undefined && (name === entry || isSameApp(name, entry));
    return onlyShorter(this.#owner.settings, {
      no_scan_list: this.getNoScanList().filter(
        (row) => !isUserNoScanRow(row) || !(isSame(row.app) || isSame(row.label)),
      ),
      user_allowed_apps: this.#listOf('user_allowed_apps').filter((name) => !isSame(name)),
      website_allowlist: this.getWebsiteAllowlist().filter(
        (host) => !isSame(host) && !isSame(withoutWww(host)),
      ),
    });
  }

  /** The lists that "Always allow" changes to take back the person's own "Always block" of the same. */
  #withoutBlocked(name: string): Partial<Settings> {
    return onlyShorter(this.#owner.settings, {
      static_block_list: withoutStaticEntry(this.#listOf('static_block_list'), name).filter(
        (entry) => !isSameApp(entry, name),
      ),
    });
  }

  // --- websites -----------------------------------------------------------------------------------------------

  getWebsiteAllowlist(): string[] {
    return this.#listOf('website_allowlist');
  }

  async addToWebsiteAllowlist(website: string): Promise<string[]> {
    const host = normalizeWebsiteInput(website);
    if (host === '') throw new Error('Website cannot be empty');
    const list = this.getWebsiteAllowlist();
    const isNew = !list.includes(host);
    await this.#changeAny({
      ...(isNew && { website_allowlist: [...list, host] }),
      ...this.#withoutBlocked(host),
    });
    return this.getWebsiteAllowlist();
  }

  async removeFromWebsiteAllowlist(website: string): Promise<string[]> {
    const host = normalizeWebsiteInput(website);
    const list = this.getWebsiteAllowlist();
    const kept = list.filter((entry) => entry !== host);
    if (kept.length < list.length) await this.#change({ website_allowlist: kept });
    return this.getWebsiteAllowlist();
  }

  // --- what is blocked ----------------------------------------------------------------------------------------

  /** Whether the person's own list blocks an application. */
  isAppBlocked(appName: string): boolean {
    return isAppListed(this.#listOf('static_block_list'), appName);
  }

  async addToStaticBlockList(item: string): Promise<boolean> {
    const entry = _canonicalStaticEntry(item);
    const list = this.#listOf('static_block_list');
    if (entry === null) return false;
    const isNew = !list.includes(entry);
    return this.#changeAny({
      ...(isNew && { static_block_list: [...list, entry] }),
      ...this.#withoutAllowed(entry),
    });
  }

  async removeFromStaticBlockList(item: string): Promise<boolean> {
    const list = this.#listOf('static_block_list');
    const kept = withoutStaticEntry(list, item);
    if (kept.length === list.length) return false;
    await this.#change({ static_block_list: kept });
    return true;
  }

  /** `description` says in the person's own words what distracts them. */
  async addToSubjectiveBlockList(description: string): Promise<boolean> {
    const text = description.trim();
    const list = this.#listOf('subjective_block_list');
    if (text === '' || indexIgnoringCase(list, text) >= 0) return false;
    await this.#change({ subjective_block_list: [...list, text] });
    return true;
  }

  async removeFromSubjectiveBlockList(description: string): Promise<boolean> {
    const list = this.#listOf('subjective_block_list');
    const index = indexIgnoringCase(list, description.trim());
    if (index < 0) return false;
    await this.#change({ subjective_block_list: list.toSpliced(index, 1) });
    return true;
  }

  // --- applications that blocking never scans -----------------------------------------------------------------

  getNoScanList(): NoScanRow[] {
    return [...this.#owner.settings.no_scan_list];
  }

  isAppInNoScanList(appName: string | null | undefined): boolean {
    if (!appName) return false;
    // "Battle.net" reads like a website, so an allowed application of such a name stands in the website allowlist.
    const isNamedLikeAllowedSite = this.getWebsiteAllowlist().some((site) => isSameApp(site, appName));
    const isBlockedByName = this.#listOf('static_block_list').some((entry) => isSameApp(entry, appName));
    return (
      isNamedLikeAllowedSite ||
      isInNoScanList(this.#owner.settings.no_scan_list, appName, { isBlockedByName })
    );
  }

  /** A website goes to the website allowlist instead. */
  async addToNoScanList(appName: string): Promise<boolean> {
    const name = appName.trim();
    if (name === '') return false;
    if (isWebsiteDomain(name)) {
      await this.addToWebsiteAllowlist(name);
      return true;
    }
    const { no_scan_list } = this.#owner.settings;
    const unblocked = this.#withoutBlocked(name);
    if (findNoScanRow(no_scan_list, name.toLowerCase())) return this.#changeAny(unblocked);
    no_scan_list.push(userNoScanRow(name));
    const synced = this.#listOf('user_allowed_apps');
    const user_allowed_apps = indexIgnoringCase(synced, name) >= 0 ? synced : [...synced, name];
    await this.#change({ user_allowed_apps, ...unblocked });
    return true;
  }

  async removeFromNoScanList(appName: string): Promise<boolean> {
    const key = appName.trim().toLowerCase();
    const { no_scan_list } = this.#owner.settings;
    const row = findNoScanRow(no_scan_list, key);
    if (!row || row.nonRemovable) return false;
    no_scan_list.splice(no_scan_list.indexOf(row), 1);
    if (isUserNoScanRow(row)) {
      const user_allowed_apps = this.#listOf('user_allowed_apps').filter(
        (name) => name.toLowerCase() !== key,
      );
      await this.#change({ user_allowed_apps });
    } else {
      void this.#owner.persistChanges();
    }
    return true;
  }

  restoreNoScanDefaults(): boolean {
    const restored = restoreDefaultRows(this.#owner.settings.no_scan_list);
    if (restored) void this.#owner.persistChanges();
    return restored;
  }

  /**
   * Joins the device's own rows with the account's names, once these have changed. `knownNames` are those that the
   * account had before: a row that was among them and is no more was removed on another device. Storing and sending is
   * the caller's business.
   */
  reconcileNoScanFromSync(knownNames: readonly string[] = []): void {
    const { settings } = this.#owner;
    const joined = joinNoScanWithSync(settings.no_scan_list, this.#listOf('user_allowed_apps'), knownNames);
    const { listChanged, syncChanged } = joined;
    if (listChanged) settings.no_scan_list = joined.list;
    if (syncChanged) settings.user_allowed_apps = joined.names;
  }
}

function onlyShorter(settings: Settings, lists: Partial<Settings>): Partial<Settings> {
  const lengthIn = (from: Partial<Settings>, key: string) =>
    (from[key as keyof Settings] as readonly unknown[] | undefined)?.length ?? 0;
  return Object.fromEntries(
    Object.entries(lists).filter(([key]) => lengthIn(lists, key) < lengthIn(settings, key)),
  );
}

import type { Outcome } from '@workmosaic/shared';
import type {
  ConnectionRecord,
  ConnectReply,
  SourceConnection,
  Workspace,
} from '../bridge/channels/workItems.ts';
import type { PowerMonitor, Stop } from '../platform/platform.ts';
import type { Clock } from '../utils/timers.ts';
import { type CandidatePool, EMPTY_POOL, poolOf, type TitleWordFloors } from './candidatePool.ts';
import { needsReconnect } from './signIn/signInErrors.ts';
import type { SignInResult, VendorClient } from './signIn/vendorClient.ts';
import type { SourceAdapter } from './sources/adapter.ts';
import { missingFrom, ShortAnswer, SYNC_MAX_ITEMS } from './sources/vendorData.ts';
import type { ListedTicket, Ticket } from './ticket.ts';
import { checkSourceName, type WorkItemStore } from './workItemStore.ts';

export const SYNC_INTERVAL_SEC = 900;
export const STALE_AFTER_SEC = 86_400;

export interface WorkItemSyncDeps<Client> {
  store: WorkItemStore;
  adapters: Readonly<Record<string, SourceAdapter<Client>>>;
  createClient(source: string, userId: string): Promise<Client & VendorClient>;
  currentUserId(): string | null;
  removeCredentials(source: string, userId: string): void;
  onPoolChanged(pool: CandidatePool): void;
  /** Codes and counts only: never a key, a title or a token. */
  log(code: string, count?: number): void;
  clock: Clock;
  intervalMs?: number;
}

export type PowerEvents = Pick<PowerMonitor, 'on' | 'removeListener'>;

/** Keeps the signed-in person's snapshots and the candidate pool up to date, and adds and removes their connections. */
export class WorkItemSync<Client> {
  readonly #deps: WorkItemSyncDeps<Client>;
  readonly #store: WorkItemStore;
  readonly #adapters: ReadonlyMap<string, SourceAdapter<Client>>;
  readonly #floors: TitleWordFloors;
  #pool = EMPTY_POOL;
  #stopTimer: Stop | null = null;
  #isTicking = false;
  #isRerunPending = false;
  #isStopped = false;
  readonly #onResume = () => void this.kick();

  constructor(deps: WorkItemSyncDeps<Client>) {
    this.#deps = deps;
    this.#store = deps.store;
    this.#adapters = new Map(Object.entries(deps.adapters));
    this.#floors = Object.fromEntries(
      [...this.#adapters].map(([id, adapter]) => [id, adapter.populatedTitleWords]),
    );
  }

  start(power?: PowerEvents): void {
    if (this.#stopTimer) return;
    const { clock, intervalMs = SYNC_INTERVAL_SEC * 1000 } = this.#deps;
    this.#isStopped = false;
    void this.tick();
    this.#stopTimer = clock.every(intervalMs, () => void this.tick());
    power?.on('resume', this.#onResume);
  }

  /** A pull that is under way goes on to its end, but writes nothing. */
  stop(power?: PowerEvents): void {
    this.#isStopped = true;
    this.#isRerunPending = false;
    this.#stopTimer?.();
    this.#stopTimer = null;
    power?.removeListener('resume', this.#onResume);
  }

  async tick(): Promise<void> {
    if (this.#isTicking || this.#isStopped) return;
    this.#isTicking = true;
    try {
      await this.#syncAll();
    } catch {
      this.#deps.log('tick_failed');
    }
    this.#isTicking = false;
    if (this.#isRerunPending) {
      this.#isRerunPending = false;
      void this.tick();
    }
  }

  /** Syncs now. While a sync runs, only one more is started after it, and that one isn't waited for. */
  async kick(): Promise<void> {
    if (this.#isTicking) this.#isRerunPending = true;
    else await this.tick();
  }

  async connect(source: string, { workspaceId }: { workspaceId?: string } = {}): Promise<ConnectReply> {
    const { currentUserId, log, clock } = this.#deps;
    const userId = currentUserId();
    if (!userId) return { success: false, error: 'no_user' };
    const adapter = this.#adapters.get(source);
    if (!adapter) return { success: false, error: 'unknown_source' };
    try {
      const { workspaces, notice } = await this.#withClient(source, userId, (client) =>
        reachWorkspaces(client, adapter),
      );
      const workspace = chooseWorkspace(workspaces, workspaceId);
      if (!workspace) {
        return {
          success: false,
          error: workspaces.length > 0 ? 'choose_workspace' : 'no_workspace',
          workspaces,
        };
      }
      if (currentUserId() !== userId) return { success: false, error: 'user_changed' };
      const fresh = { workspace, needs_reconnect: false, connected_at: clock.now(), last_error: null };
      if (!this.#store.updateConnection(userId, source, fresh)) throw new Error('write_failed');
      log('connected');
      void this.kick();
      return { success: true, workspace, ...(notice && { notice }) };
    } catch (error) {
      log('connect_failed');
      const code = (error as { code?: unknown } | null)?.code;
      return { success: false, error: typeof code === 'string' ? code : 'connect_failed' };
    }
  }

  /** The links to the source's items stay: they are part of the person's history. */
  disconnect(source: string): Outcome {
    const userId = this.#deps.currentUserId();
    if (!userId) return { success: false, error: 'no_user' };
    checkSourceName(source);
    try {
      this.#deps.removeCredentials(source, userId);
    } catch {
      this.#deps.log('credential_removal_failed');
    }
    this.#store.removeSnapshot(userId, source);
    const isRemoved = this.#store.removeConnection(userId, source);
    this.#rebuildPool(userId);
    if (!isRemoved) return { success: false, error: 'write_failed' };
    this.#deps.log('disconnected');
    return { success: true };
  }

  getPool(): CandidatePool {
    return this.#pool;
  }

  listItems(): ListedTicket[] {
    const userId = this.#deps.currentUserId();
    return userId ? this.#store.listItems(userId) : [];
  }

  getConnections(): SourceConnection[] {
    const userId = this.#deps.currentUserId();
    const staleBeforeMs = this.#deps.clock.now() - STALE_AFTER_SEC * 1000;
    return (userId ? this.#store.readConnections(userId) : []).map((record) => ({
      ...record,
      stale: record.last_synced_at === undefined || record.last_synced_at < staleBeforeMs,
    }));
  }

  async #withClient<Answer>(
    source: string,
    userId: string,
    use: (client: Client & VendorClient) => Promise<Answer>,
  ) {
    const client = await this.#deps.createClient(source, userId);
    try {
      return await use(client);
    } finally {
      await client.close().catch(() => undefined);
    }
  }

  async #syncAll(): Promise<void> {
    const userId = this.#deps.currentUserId();
    if (!userId) {
      this.#pool = EMPTY_POOL;
      return;
    }
    for (const record of this.#store.readConnections(userId)) {
      const adapter = this.#adapters.get(record.source);
      if (adapter && !record.needs_reconnect) await this.#pull(userId, record, adapter);
    }
    if (!this.#isStopped && this.#deps.currentUserId() === userId) this.#rebuildPool(userId);
  }

  /** Syncs one connection. A failure is noted in its record, and leaves the last good snapshot in place. */
  async #pull(userId: string, record: ConnectionRecord, adapter: SourceAdapter<Client>): Promise<void> {
    const { store, log, clock } = this.#deps;
    const { source, workspace, connected_at } = record;
    // While the vendor takes its time the person may disconnect, and even connect anew.
    const isWanted = () =>
      !this.#isStopped &&
      store
        .readConnections(userId)
        .some((current) => current.source === source && current.connected_at === connected_at);
    function knownItems(): Ticket[] {
      const known = store.readSnapshot(userId, source);
      return known?.workspace === (workspace?.id ?? null) ? known.items : [];
    }
    /** The tickets that the vendor left out stay as they were. */
    function withMissing({ items, mayLack }: ShortAnswer): Ticket[] {
      const missing = missingFrom(items, knownItems()).filter(mayLack);
      return [...items, ...missing].slice(0, SYNC_MAX_ITEMS);
    }
    const update = (patch: Partial<ConnectionRecord>) => store.updateConnection(userId, source, patch);
    if (!isWanted()) return;
    try {
      await this.#withClient(source, userId, async (client) => {
        await client.connect();
        // Stored before the items are read, so that an uninstalled app shows even when reading the items fails.
        const access = await adapter.access?.(client);
        if (!isWanted()) return;
        if (access) update({ access });
        if (access?.installations === 0) log(`${source}_not_installed`);
        const items = await adapter.listItems(client, workspace, clock.now(), knownItems()).catch((error) => {
          if (error instanceof ShortAnswer) return withMissing(error);
          throw error;
        });
        if (!isWanted()) return;
        if (!store.writeSnapshot(userId, source, { workspace: workspace?.id ?? null, items })) {
          return log('snapshot_write_failed');
        }
        update({ last_synced_at: clock.now(), last_error: null, item_count: items.length });
        log('synced', items.length);
      });
    } catch (error) {
      if (!isWanted()) return;
      const isFinal = needsReconnect(error);
      update(
        isFinal ? { needs_reconnect: true, last_error: 'reconnect_required' } : { last_error: 'sync_failed' },
      );
      log(isFinal ? 'needs_reconnect' : 'sync_failed');
    }
  }

  #rebuildPool(userId: string): void {
    const store = this.#store;
    const snapshots = store.readConnections(userId).map(({ source }) => store.readSnapshot(userId, source));
    const before = this.#pool;
    const pool = poolOf(userId, snapshots, this.#floors);
    this.#pool = pool;
    if (pool.user_id !== before.user_id || pool.hash !== before.hash) this.#deps.onPoolChanged(pool);
  }
}

/** Lists the workspaces with the stored credential, or after a new sign-in if the vendor no longer accepts it. */
async function reachWorkspaces<Client>(
  client: Client & VendorClient,
  adapter: SourceAdapter<Client>,
): Promise<SignInResult & { workspaces: Workspace[] }> {
  try {
    await client.connect();
    return { workspaces: await adapter.listWorkspaces(client) };
  } catch (error) {
    if (!needsReconnect(error)) throw error;
  }
  const result = await client.connectInteractive();
  return { ...result, workspaces: await adapter.listWorkspaces(client) };
}

function chooseWorkspace(workspaces: readonly Workspace[], chosenId?: string): Workspace | undefined {
  if (chosenId) return workspaces.find(({ id }) => id === chosenId);
  return workspaces.length === 1 ? workspaces[0] : undefined;
}

import type { Outcome } from '@workmosaic/shared';
import type {
  ConnectionRecord,
  ConnectReply,
  SourceConnection,
  Workspace,
} from '../bridge/channels/workItems.ts';
import type { PowerMonitor, Stop } from '../platform/platform.ts';
import type { Clock } from '../utils/timers.ts';
import { type CandidatePool, EMPTY_POOL, poolOf } from './candidatePool.ts';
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

type PowerEvents = Pick<PowerMonitor, 'on' | 'removeListener'>;

/** Keeps the signed-in person's snapshots and the candidate pool up to date, and adds and removes their connections. */
export function createWorkItemSync<Client>(deps: WorkItemSyncDeps<Client>) {
  const { store, currentUserId, log, clock, intervalMs = SYNC_INTERVAL_SEC * 1000 } = deps;
  const adapters = new Map(Object.entries(deps.adapters));
  const floors = Object.fromEntries([...adapters].map(([id, adapter]) => [id, adapter.populatedTitleWords]));
  let pool = EMPTY_POOL;
  let stopTimer: Stop | null = null;
  let isTicking = false;
  let isRerunPending = false;
  let isStopped = false;

  async function withClient<Answer>(
    source: string,
    userId: string,
    use: (client: Client & VendorClient) => Promise<Answer>,
  ) {
    const client = await deps.createClient(source, userId);
    try {
      return await use(client);
    } finally {
      await client.close().catch(() => undefined);
    }
  }

  async function tick(): Promise<void> {
    if (isTicking || isStopped) return;
    isTicking = true;
    try {
      await syncAll();
    } catch {
      log('tick_failed');
    }
    isTicking = false;
    if (isRerunPending) {
      isRerunPending = false;
      void tick();
    }
  }

  /** Syncs now. While a sync runs, only one more is started after it, and that one isn't waited for. */
  async function kick(): Promise<void> {
    if (isTicking) isRerunPending = true;
    else await tick();
  }

  async function syncAll(): Promise<void> {
    const userId = currentUserId();
    if (!userId) {
      pool = EMPTY_POOL;
      return;
    }
    for (const record of store.readConnections(userId)) {
      const adapter = adapters.get(record.source);
      if (adapter && !record.needs_reconnect) await pull(userId, record, adapter);
    }
    if (!isStopped && currentUserId() === userId) rebuildPool(userId);
  }

  /** Syncs one connection. A failure is noted in its record, and leaves the last good snapshot in place. */
  async function pull(
    userId: string,
    record: ConnectionRecord,
    adapter: SourceAdapter<Client>,
  ): Promise<void> {
    const { source, workspace, connected_at } = record;
    // While the vendor takes its time the person may disconnect, and even connect anew.
    const isWanted = () =>
      !isStopped &&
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
      await withClient(source, userId, async (client) => {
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

  function rebuildPool(userId: string): void {
    const snapshots = store.readConnections(userId).map(({ source }) => store.readSnapshot(userId, source));
    const before = pool;
    pool = poolOf(userId, snapshots, floors);
    if (pool.user_id !== before.user_id || pool.hash !== before.hash) deps.onPoolChanged(pool);
  }

  async function connect(
    source: string,
    { workspaceId }: { workspaceId?: string } = {},
  ): Promise<ConnectReply> {
    const userId = currentUserId();
    if (!userId) return { success: false, error: 'no_user' };
    const adapter = adapters.get(source);
    if (!adapter) return { success: false, error: 'unknown_source' };
    try {
      const { workspaces, notice } = await withClient(source, userId, (client) =>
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
      if (!store.updateConnection(userId, source, fresh)) throw new Error('write_failed');
      log('connected');
      void kick();
      return { success: true, workspace, ...(notice && { notice }) };
    } catch (error) {
      log('connect_failed');
      const code = (error as { code?: unknown } | null)?.code;
      return { success: false, error: typeof code === 'string' ? code : 'connect_failed' };
    }
  }

  /** The links to the source's items stay: they are part of the person's history. */
  function disconnect(source: string): Outcome {
    const userId = currentUserId();
    if (!userId) return { success: false, error: 'no_user' };
    checkSourceName(source);
    try {
      deps.removeCredentials(source, userId);
    } catch {
      log('credential_removal_failed');
    }
    store.removeSnapshot(userId, source);
    const isRemoved = store.removeConnection(userId, source);
    rebuildPool(userId);
    if (!isRemoved) return { success: false, error: 'write_failed' };
    log('disconnected');
    return { success: true };
  }

  const onResume = () => void kick();

  return {
    tick,
    kick,
    connect,
    disconnect,
    getPool: () => pool,

    start(power?: PowerEvents): void {
      if (stopTimer) return;
      isStopped = false;
      void tick();
      stopTimer = clock.every(intervalMs, () => void tick());
      power?.on('resume', onResume);
    },

    /** A pull that is under way goes on to its end, but writes nothing. */
    stop(power?: PowerEvents): void {
      isStopped = true;
      isRerunPending = false;
      stopTimer?.();
      stopTimer = null;
      power?.removeListener('resume', onResume);
    },

    listItems(): ListedTicket[] {
      const userId = currentUserId();
      return userId ? store.listItems(userId) : [];
    },

    getConnections(): SourceConnection[] {
      const userId = currentUserId();
      const staleBeforeMs = clock.now() - STALE_AFTER_SEC * 1000;
      return (userId ? store.readConnections(userId) : []).map((record) => ({
        ...record,
        stale: record.last_synced_at === undefined || record.last_synced_at < staleBeforeMs,
      }));
    },
  };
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

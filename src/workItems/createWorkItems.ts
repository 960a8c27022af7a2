import type { StringEncryption } from '../platform/platform.ts';
import type { TaskEventStore } from '../stats/index.ts';
import { backendIsOpen } from '../utils/fetchBackend.ts';
import type { Clock } from '../utils/timers.ts';
import { LinkClient, type LinkClientOptions } from './links/linkClient.ts';
import { createLinkLedger } from './links/linkLedger.ts';
import { LinkRunner } from './links/linkRunner.ts';
import { createAppTokenClient } from './signIn/appTokenClient.ts';
import { revokePair } from './signIn/codeHost.ts';
import { openSignInPage } from './signIn/openSignInPage.ts';
import { createTokenStore } from './signIn/tokenStore.ts';
import type { AppAuth } from './sources/adapter.ts';
import { ADAPTERS } from './sources/adapters.ts';
import { createWorkItemStore } from './workItemStore.ts';
import { type PowerEvents, WorkItemSync } from './workItemSync.ts';

export interface WorkItemsDeps extends Pick<LinkClientOptions, 'authManager' | 'logger'> {
  userDataDir: string;
  encryption: StringEncryption;
  openExternal(url: string): Promise<void>;
  currentUserId(): string | null;
  log(code: string, count?: number): void;
  clock: Clock;
  /** Without this store, items are synced but never linked. */
  taskEventStore: Pick<TaskEventStore, 'withHandle' | 'selectSettledSince'> | undefined;
}

export type WorkItems = ReturnType<typeof createWorkItems>;

/** Loaded at its first use: the MCP library is large, and most people connect no source that needs it. */
let mcpClientModule: Promise<typeof import('./signIn/mcpClient.ts')> | undefined;

/** All that the rest of the program needs of tickets. Without a connected source there is next to no work. */
export function createWorkItems(deps: WorkItemsDeps) {
  const { currentUserId, log, clock, taskEventStore, authManager, logger } = deps;
  const store = createWorkItemStore(deps.userDataDir, clock.now);
  const tokenStoreOf = (userId: string) => createTokenStore(store.dirFor(userId), deps.encryption);
  const openExternal = (url: string) => openSignInPage(deps.openExternal, url);

  async function createClient(source: string, userId: string) {
    if (!Object.hasOwn(ADAPTERS, source)) throw new Error(`unknown source: ${source}`);
    const { auth } = ADAPTERS[source];
    // The local backend plays the vendors too, and may still be starting.
    await backendIsOpen();
    const options = { source, tokenStore: tokenStoreOf(userId), openExternal, clock };
    if (auth.mode === 'app') return createAppTokenClient({ ...options, ...appAuth(auth), log });
    mcpClientModule ??= import('./signIn/mcpClient.ts');
    return (await mcpClientModule).createMcpClient({ ...options, url: auth.url, scope: auth.scope });
  }

  /** Deletes the credential's file at once, and then has the code host revoke the tokens in the background. */
  function removeCredentials(source: string, userId: string): void {
    const removed = tokenStoreOf(userId).remove(source);
    const auth = ADAPTERS[source]?.auth;
    if (auth?.mode === 'app') {
      void backendIsOpen().then(async () => revokePair(await removed, { ...appAuth(auth), clock }));
    }
  }

  const sync = new WorkItemSync({
    store,
    adapters: ADAPTERS,
    createClient,
    currentUserId,
    removeCredentials,
    onPoolChanged: ({ user_id }) => user_id && drainLinks(user_id),
    log,
    clock,
  });

  const ledger = taskEventStore && createLinkLedger((use) => taskEventStore.withHandle(use));
  const client = new LinkClient({ authManager, logger, now: clock.now });
  const runner =
    taskEventStore &&
    ledger &&
    new LinkRunner({
      taskEventStore,
      ledger,
      client,
      getPool: () => sync.getPool(),
      currentUserId,
      logger,
      now: clock.now,
    });

  function drainLinks(userId: string): void {
    void runner?.drain(userId);
  }

  return {
    start: (power?: PowerEvents) => sync.start(power),
    stop: (power?: PowerEvents) => sync.stop(power),
    kick: () => sync.kick(),
    connect: (source: string, choice?: { workspaceId?: string }) => sync.connect(source, choice),
    disconnect: (source: string) => sync.disconnect(source),
    getPool: () => sync.getPool(),
    listItems: () => sync.listItems(),
    getConnections: () => sync.getConnections(),
    store,
    drainLinks,
    getInstallUrls,
    getLedger: () => ledger,
  };
}

function appAuth({ clientId, clientSecret, baseUrl, oauthBase, headers, callbackPath }: AppAuth) {
  return { clientId, clientSecret, apiBase: baseUrl, oauthBase, headers, callbackPath };
}

function getInstallUrls(): Record<string, string> {
  return Object.fromEntries(
    Object.values(ADAPTERS).flatMap(({ id, auth }) =>
      auth.mode === 'app' && auth.installUrl ? [[id, auth.installUrl]] : [],
    ),
  );
}

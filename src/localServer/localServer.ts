import { randomBytes } from 'node:crypto';
import {
  createServer,
  type Server as HttpServer,
  type IncomingMessage,
  type ServerResponse,
} from 'node:http';
import { messageOf, type Settings } from '@workmosaic/shared';
import { Server as SocketServer } from 'socket.io';
import type { AccountSession } from '../bridge/channels/auth.ts';
import type { ExtensionConnection } from '../bridge/channels/extensions.ts';
import type { ExtensionServer } from '../commands/index.ts';
import type { AppWindow, Stop } from '../platform/platform.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import { type Clock, systemClock } from '../utils/timers.ts';
import { DemoLink } from './demoLink.ts';
import { ExtensionClients } from './extensionClients.ts';
import { type ActivitySink, ExtensionCommands } from './extensionCommands.ts';
import { type ExtensionAccount, ExtensionSessions } from './extensionSessions.ts';
import {
  createRequestListener,
  isFromLocalPage,
  isFromWebPage,
  isOtherExtension,
  isOwnHost,
} from './httpRoutes.ts';
import { isSomebodyElses, type PeopleSource } from './otherPerson.ts';
import { LONGEST_MESSAGE_BYTES } from './payloads.ts';
import { ADMITTED_CHROMIUM_IDS } from './publishedExtensions.ts';
import { type BreakChange, type LinkSettings, SettingsExchange } from './settingsExchange.ts';
import { SingleListener } from './singleListener.ts';
import { serveSocket } from './socketEvents.ts';
import { UnhurriedSockets } from './unhurriedSockets.ts';
import { WindowClaims } from './windowClaims.ts';

/** Extensions look for the program on all of these ports, so any free one will do. */
const PORTS: readonly number[] = Array.from({ length: 11 }, (_, index) => 8090 - index);
const PRUNE_INTERVAL_MS = 30_000;
const HTTP_CLIENT_SILENCE_MS = 60_000;
/** Longer than an extension's pause between polls: a connection closed in between can swallow a request. */
const KEEP_ALIVE_MS = 75_000;
/** How long a request may take to arrive as a whole. It comes from the same machine. */
const REQUEST_LIMIT_MS = 30_000;

export interface ConnectionChange {
  connected: boolean;
  clientId: string;
}

export interface LocalServerOptions {
  /** Called with every message, because the inference engine starts after the server and stops during a pause. */
  getActivitySink?(): ActivitySink | null | undefined;
  getRunningBrowsers?(): readonly string[];
  /**
   * Asked who it is that wants the key. Without it, everybody on this machine gets an answer, and extensions sign in
   * only by web sockets.
   */
  people?: PeopleSource;
  admittedIds?: readonly string[] | null;
  clock?: Clock;
  /** Tried in order; 0 stands for any free one. */
  ports?: readonly number[];
}

/**
 * The one door for browser extensions, open to this machine alone: HTTP and Socket.IO on one port. Extensions
 * receive settings and sessions, and send commands and what the person does in the browser.
 */
export class LocalServer implements ExtensionServer {
  port: number | null = null;
  isRunning = false;
  /** Every start of the program makes a new key, which the extensions fetch again. */
  readonly apiKey = generateApiKey();
  readonly #clients = new ExtensionClients();
  readonly #claims: WindowClaims;
  readonly #demo: DemoLink;
  readonly #sessions: ExtensionSessions;
  readonly #exchange: SettingsExchange;
  readonly #commands: ExtensionCommands;
  readonly #connectionListener = new SingleListener<ConnectionChange>('connection');
  readonly #settingsManager: LinkSettings;
  readonly #clock: Clock;
  readonly #ports: readonly number[];
  readonly #people: PeopleSource | undefined;
  readonly #admittedIds: readonly string[] | null;
  #mainWindow: AppWindow | null;
  #authManager: ExtensionAccount | null;
  #httpServer: HttpServer | null = null;
  #stopPruning: Stop | null = null;

  constructor(
    settingsManager: LinkSettings,
    mainWindow: AppWindow | null = null,
    authManager: ExtensionAccount | null = null,
    options: LocalServerOptions = {},
  ) {
    const { getActivitySink, getRunningBrowsers, people, clock = systemClock, ports = PORTS } = options;
    this.#settingsManager = settingsManager;
    this.#mainWindow = mainWindow;
    this.#authManager = authManager;
    this.#clock = clock;
    this.#ports = ports;
    this.#people = people;
    this.#admittedIds = options.admittedIds ?? ADMITTED_CHROMIUM_IDS;
    const clients = this.#clients;
    const shared = {
      clients,
      clock,
      timers: clock,
      settingsManager,
      getMainWindow: () => this.#liveMainWindow(),
      notifyStatus: () => this.notifyExtensionStatusChange(),
    };
    this.#claims = new WindowClaims(shared);
    this.#demo = new DemoLink(shared);
    this.#sessions = new ExtensionSessions({ clients, now: clock.now, getAccount: () => this.#authManager });
    this.#exchange = new SettingsExchange({
      ...shared,
      claims: this.#claims,
      sessions: this.#sessions,
      getRunningBrowsers: getRunningBrowsers ?? (() => []),
    });
    this.#commands = new ExtensionCommands({
      ...shared,
      demo: this.#demo,
      getCommandRouter: () => settingsManager.getCommandRouter(),
      getActivitySink: getActivitySink ?? (() => null),
    });
  }

  // --- running ------------------------------------------------------------------------------------------------

  async start(): Promise<void> {
    if (this.isRunning) return;
    const listener = createRequestListener({
      apiKey: this.apiKey,
      getPort: () => this.port,
      admittedIds: this.#admittedIds,
      os: this.#people?.os,
      settingsManager: this.#settingsManager,
      clients: this.#clients,
      commands: this.#commands,
      exchange: this.#exchange,
      claims: this.#claims,
      getAccount: () => this.#authManager,
      isSomebodyElses: async (connection) =>
        this.#people !== undefined && isSomebodyElses(connection, this.#people),
      now: this.#clock.now,
      tellConnected: (clientId) => this.#connectionListener.tell({ connected: true, clientId }),
      removeClient: (clientId) => this.#removeHttpClients([clientId]),
    });
    const server = createServer(
      { keepAliveTimeout: KEEP_ALIVE_MS, requestTimeout: REQUEST_LIMIT_MS },
      listener,
    );
    try {
      this.port = await listenOnFirstFree(server, this.#ports);
    } catch (error) {
      logAppError('local_server_start_failed', { message: messageOf(error) });
      throw error;
    }
    this.#httpServer = server;
    this.#clients.sockets = this.#openSockets(server);
    this.isRunning = true;
    this.#stopPruning = this.#clock.every(PRUNE_INTERVAL_MS, () => this.pruneStaleHttpClients());
    console.log(`[LocalServer] Listening on port ${this.port}`);
  }

  #openSockets(server: HttpServer): SocketServer {
    const sockets = new SocketServer(server, {
      cors: {
        origin: '*',
        methods: ['GET', 'POST', 'OPTIONS'],
        allowedHeaders: ['Content-Type', 'Authorization', 'x-api-key'],
      },
      transports: ['websocket', 'polling'],
      allowUpgrades: false,
      serveClient: false,
      pingInterval: 25_000,
      pingTimeout: 60_000,
      // A longer message ends the connection.
      maxHttpBufferSize: LONGEST_MESSAGE_BYTES,
      wsEngine: UnhurriedSockets,
    });
    sockets.engine.use((request: IncomingMessage, response: ServerResponse, next: () => void) => {
      // A socket tells its key only after it has been opened, and could send messages of any size before.
      const isPage = isFromLocalPage(request) || isFromWebPage(request);
      const isForeign = isPage || isOtherExtension(request, this.#admittedIds);
      if (isOwnHost(request, this.port) && !isForeign) return next();
      response.writeHead(403);
      response.end();
    });
    sockets.engine.on('connection_error', ({ message }: { message: string }) => {
      console.warn('[LocalServer] Connection refused:', message);
    });
    sockets.use(({ handshake }, next) => {
      const key = handshake.auth?.apiKey ?? handshake.headers['x-api-key'];
      next(key === this.apiKey ? undefined : new Error('Invalid or missing API key'));
    });
    sockets.on('connection', (socket) => {
      const { id: clientId } = socket;
      this.#clients.connectedClients.add(clientId);
      this.#connectionListener.tell({ connected: true, clientId });
      socket.on('disconnect', () => {
        this.#clients.forget(clientId);
        this.notifyExtensionStatusChange();
        this.#connectionListener.tell({ connected: false, clientId });
      });
      serveSocket(socket, {
        commands: this.#commands,
        exchange: this.#exchange,
        sessions: this.#sessions,
        claims: this.#claims,
        timers: this.#clock,
      });
    });
    return sockets;
  }

  /** Resolves once everything is closed. A request that is under way gets no answer. */
  async stop(): Promise<void> {
    const { sockets } = this.#clients;
    if (!this.isRunning || !sockets) return;
    this.#stopPruning?.();
    this.#claims.stop();
    this.#demo.stop();
    try {
      const closed = sockets.close();
      // A connection that is busy at this moment would be kept alive, and waited for, long after its answer.
      this.#httpServer?.closeAllConnections();
      await closed;
    } catch (error) {
      console.error('[LocalServer] Could not stop:', error);
      throw error;
    }
    this.isRunning = false;
    this.port = null;
    this.#httpServer = null;
    this.#clients.sockets = null;
    this.#clients.clear();
  }

  /** An extension that stopped polling is gone: its browser put it to sleep, or closed. */
  pruneStaleHttpClients(): void {
    const isStale = ({ lastPoll }: { lastPoll: number }) =>
      this.#clock.now() - lastPoll > HTTP_CLIENT_SILENCE_MS;
    const stale = [...this.#clients.httpClients].filter(([, client]) => isStale(client)).map(([id]) => id);
    if (stale.length > 0) this.#removeHttpClients(stale);
  }

  #removeHttpClients(clientIds: string[]): void {
    const known = clientIds.filter((clientId) => this.#clients.httpClients.has(clientId));
    if (known.length === 0) return;
    for (const clientId of known) this.#clients.forget(clientId);
    this.notifyExtensionStatusChange();
    for (const clientId of known) this.#connectionListener.tell({ connected: false, clientId });
  }

  // --- surroundings -------------------------------------------------------------------------------------------

  setMainWindow(window: AppWindow | null): void {
    this.#mainWindow = window;
  }

  setAuthManager(authManager: ExtensionAccount | null): void {
    this.#authManager = authManager;
  }

  #liveMainWindow(): AppWindow | null {
    return this.#mainWindow?.isDestroyed() === false ? this.#mainWindow : null;
  }

  onConnectionChange(listener: (change: ConnectionChange) => unknown): Stop {
    return this.#connectionListener.set(listener);
  }

  onBreakChange(listener: (change: BreakChange) => unknown): Stop {
    return this.#exchange.onBreakChange.set(listener);
  }

  setUnclaimedBrowserCallback(listener: ((browser: string) => unknown) | null): void {
    this.#claims.onUnclaimed.set(listener);
  }

  setMissingPermissionsCallback(listener: ((browser: string) => unknown) | null): void {
    this.#exchange.onMissingPermissions.set(listener);
  }

  // --- who is connected ---------------------------------------------------------------------------------------

  get connectedClients(): ReadonlySet<string> {
    return this.#clients.connectedClients;
  }

  get connectedExtensions(): ReadonlyMap<string, ExtensionConnection> {
    return this.#clients.connectedExtensions;
  }

  get httpClients() {
    return this.#clients.httpClients;
  }

  hasConnectedExtensions(): boolean {
    return this.#clients.hasAny();
  }

  getConnectedExtensions(): ExtensionConnection[] {
    return [...this.#clients.connectedExtensions.values()];
  }

  getConnectionCountsByBrowser(): Map<string, number> {
    return this.#clients.countsByBrowser();
  }

  getConnectionCountForBrowser(browserName: string): number {
    return this.#clients.countFor(browserName);
  }

  getPrimaryExtensionBrowser(): string | null {
    return this.#clients.primaryBrowser();
  }

  notifyExtensionStatusChange(): void {
    this.#mainWindow?.push('extensions-status-changed', {
      connected: this.getConnectedExtensions(),
      unclaimedBrowsers: this.getUnclaimedBrowsers(),
    });
  }

  // --- settings and sessions ----------------------------------------------------------------------------------

  get settingsVersion(): number {
    return this.#exchange.settingsVersion;
  }

  broadcastSettingsChange(exceptSocketId?: string | null, changes?: Partial<Settings> | null): void {
    this.#exchange.broadcastSettingsChange(exceptSocketId, changes);
  }

  _notifyWindowsOfSettings(changes: Partial<Settings>): void {
    this.#exchange.notifyWindowsOfSettings(changes);
  }

  mintAndPushToExtensions(): Promise<void> {
    return this.#sessions.mintAndPushToExtensions();
  }

  broadcastAuthSession(session: AccountSession | null, reason?: string): void {
    this.#sessions.broadcastAuthSession(session, reason);
  }

  // --- window claims and the demo -----------------------------------------------------------------------------

  requestWindowClaim(browser: string, windowTitle?: string): Promise<boolean> {
    return this.#claims.requestWindowClaim(browser, windowTitle);
  }

  getUnclaimedBrowsers(): string[] {
    return this.#claims.getUnclaimedBrowsers();
  }

  armDemo(demo?: { patterns?: string[]; beat?: number }): { ok: boolean } {
    return this.#demo.armDemo(demo);
  }

  disarmDemo(options?: { closeTab?: boolean }): void {
    this.#demo.disarmDemo(options);
  }
}

function generateApiKey(): string {
  return randomBytes(32).toString('hex');
}

/** Listens on the loopback interface only, so that no other machine can connect. */
async function listenOnFirstFree(server: HttpServer, ports: readonly number[]): Promise<number> {
  for (const port of ports) {
    try {
      await new Promise<void>((resolve, reject) => {
        server.once('error', reject);
        server.listen(port, '127.0.0.1', () => {
          server.off('error', reject);
          resolve();
        });
      });
      return (server.address() as { port: number }).port;
    } catch (error) {
      console.log(`[LocalServer] Port ${port} can't be used:`, messageOf(error));
    }
  }
  throw new Error(`No available port found in range ${Math.min(...ports)}-${Math.max(...ports)}`);
}

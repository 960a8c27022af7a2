import { randomBytes } from 'node:crypto';
import { browserNamesMatch } from '@workmosaic/shared';
import type { Server, Socket } from 'socket.io';
import type { ExtensionConnection, ExtensionPermissions } from '../bridge/channels/extensions.ts';
import { BROWSER_DEFINITIONS } from '../sensing/index.ts';

/** Tells the ids of extensions that poll from those of sockets. */
const HTTP_ID_PREFIX = 'http_';

export interface HttpClient {
  extensionInfo: { browser: string; connectedAt: number };
  /** Epoch milliseconds of the handshake or of the latest poll. */
  lastPoll: number;
  isInSafari: boolean;
}

/** An event for an extension that polls, which finds it in its next poll. Sockets get their events at once. */
export interface PendingEvent {
  type: 'authSession' | 'claimFocus' | 'demoArm' | 'demoDisarm';
  data: object;
}

/** Whether a socket is one, and not a row of requests. */
export const isWebSocket = ({ conn }: Socket): boolean => conn.transport.name === 'websocket';

/** Every extension that is connected, by socket or by polling, and the way to reach them. */
export class ExtensionClients {
  /** Sockets from the moment they connect, polling extensions from their handshake. */
  readonly connectedClients = new Set<string>();
  /** One record for each client that has made its handshake. */
  readonly connectedExtensions = new Map<string, ExtensionConnection>();
  readonly httpClients = new Map<string, HttpClient>();
  readonly pendingEventsPerClient = new Map<string, PendingEvent[]>();
  /** Null while the server does not run. */
  sockets: Server | null = null;

  addHttpClient(
    browser: string,
    permissions: ExtensionPermissions | null,
    nowMs: number,
    isInSafari: boolean,
  ): string {
    const clientId = `${HTTP_ID_PREFIX}${nowMs}_${randomBytes(4).toString('hex')}`;
    this.httpClients.set(clientId, {
      extensionInfo: { browser, connectedAt: nowMs },
      lastPoll: nowMs,
      isInSafari,
    });
    this.pendingEventsPerClient.set(clientId, []);
    this.connectedClients.add(clientId);
    this.record({ socketId: clientId, browser, connectedAt: nowMs, permissions });
    return clientId;
  }

  record(connection: ExtensionConnection): void {
    this.connectedExtensions.set(connection.socketId, connection);
  }

  forget(clientId: string): void {
    this.connectedClients.delete(clientId);
    this.connectedExtensions.delete(clientId);
    this.httpClients.delete(clientId);
    this.pendingEventsPerClient.delete(clientId);
  }

  clear(): void {
    for (const clientId of [...this.connectedClients, ...this.connectedExtensions.keys()])
      this.forget(clientId);
  }

  takePendingEvents(clientId: string): PendingEvent[] {
    return this.pendingEventsPerClient.get(clientId)?.splice(0) ?? [];
  }

  // --- reaching them ------------------------------------------------------------------------------------------

  emitToSockets(event: string, payload: object, exceptSocketId?: string | null): void {
    if (exceptSocketId) this.sockets?.except(exceptSocketId).emit(event, payload);
    else this.sockets?.emit(event, payload);
  }

  /**
   * Sends a session only to whom the browser vouches for: an extension can change the origin of its requests, but not
   * that of a web socket. Safari's has no socket.
   */
  sendSession(data: { session: object | null; reason?: string }, timestamp: number): void {
    for (const socket of this.sockets?.of('/').sockets.values() ?? [])
      if (isWebSocket(socket)) socket.emit('auth:sessionPush', { ...data, timestamp });
    this.queueForPolling({ type: 'authSession', data }, ({ isInSafari }) => isInSafari);
  }

  /** Sends the event to each socket that has made its handshake, and returns how many there were. */
  emitToRecordedSockets(event: string, payload: object): number {
    const live = this.sockets?.of('/').sockets;
    const recorded = [...this.connectedExtensions.keys()].filter((id) => live?.has(id));
    for (const id of recorded) live?.get(id)?.emit(event, payload);
    return recorded.length;
  }

  /** Returns for how many extensions the event was queued. */
  queueForPolling(event: PendingEvent, isMeant: (client: HttpClient) => boolean = () => true): number {
    let count = 0;
    for (const [clientId, client] of this.httpClients) {
      if (!isMeant(client)) continue;
      this.pendingEventsPerClient.get(clientId)?.push(event);
      count += 1;
    }
    return count;
  }

  // --- counting them ------------------------------------------------------------------------------------------

  hasAny(): boolean {
    return this.connectedExtensions.size > 0 || this.httpClients.size > 0;
  }

  countsByBrowser(): Map<string, number> {
    const counts = new Map<string, number>();
    for (const { browser } of this.connectedExtensions.values()) {
      const name = browser || 'Unknown';
      counts.set(name, (counts.get(name) ?? 0) + 1);
    }
    return counts;
  }

  countFor(browserName: string): number {
    const records = [...this.connectedExtensions.values()];
    return records.filter(({ browser }) => browserNamesMatch(browser, browserName)).length;
  }

  /** The browser in which pages meant for the extension open best: Chrome, another one with a socket, any. */
  primaryBrowser(): string | null {
    const known = [...this.connectedExtensions.values()].filter(({ browser }) =>
      Object.keys(BROWSER_DEFINITIONS).some((name) => browserNamesMatch(browser, name)),
    );
    const bySocket = known.filter(({ socketId }) => !socketId.startsWith(HTTP_ID_PREFIX));
    const chrome = bySocket.find(({ browser }) => browserNamesMatch(browser, 'Google Chrome'));
    return (chrome ?? bySocket[0] ?? known[0])?.browser ?? null;
  }
}

import { isRecord, messageOf, ONE_DAY_MS, type Settings } from '@workmosaic/shared';
import type { Socket } from 'socket.io';
import type { ExtensionPermissions } from '../bridge/channels/extensions.ts';
import { checkAndRollover } from '../commands/index.ts';
import type { AppWindow } from '../platform/platform.ts';
import type { DesktopSettingsManager } from '../settings/index.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import type { Clock } from '../utils/timers.ts';
import { resolveBrowser } from './browserAttribution.ts';
import { type ExtensionClients, isWebSocket, type PendingEvent } from './extensionClients.ts';
import type { ExtensionSessions } from './extensionSessions.ts';
import { isNestedTooDeeply, offeredSession } from './payloads.ts';
import { SingleListener } from './singleListener.ts';
import { validateSettings } from './validateSettings.ts';
import type { WindowClaims } from './windowClaims.ts';

const LONGEST_BREAK_MS = ONE_DAY_MS;

export type LinkSettings = Pick<DesktopSettingsManager, 'getSettings' | 'getCommandRouter' | 'endBreak'>;

export type BreakChange = { type: 'started'; duration: number; endTime: number } | { type: 'ended' };

interface Needs {
  settingsManager: LinkSettings;
  clients: ExtensionClients;
  claims: WindowClaims;
  sessions: ExtensionSessions;
  clock: Clock;
  getMainWindow(): Pick<AppWindow, 'push'> | null;
  getRunningBrowsers(): readonly string[];
  notifyStatus(): void;
}

/** Sends extensions the settings, at their handshake and after every change, and records which browser they run in. */
export class SettingsExchange {
  /** Grows with every change; extensions that poll compare it with the one they have. */
  settingsVersion = 0;
  readonly onBreakChange = new SingleListener<BreakChange>('break');
  readonly onMissingPermissions = new SingleListener<string>('missing-permissions');
  readonly #needs: Needs;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  // --- handshakes ---------------------------------------------------------------------------------------------

  async handshakeSocket(socket: Socket, { extensionInfo, authSession }: Record<string, unknown>) {
    const { settingsManager, sessions } = this.#needs;
    try {
      const resolvedBrowser = this.#recordSocket(socket.id, extensionInfo);
      // Begins a new day first if it is time, so that the counters among the settings are today's. This never throws.
      await checkAndRollover(settingsManager);
      const settings = this.#readSettings();
      if (!validateSettings(settings)) {
        socket.emit('settings:error', refusal('Desktop settings validation failed', 'handshake'));
        return;
      }
      socket.emit('settings:fullState', { ...this.#fullState(settings, 'handshake'), resolvedBrowser });
      if (isWebSocket(socket)) {
        await sessions.reconcileSocket(offeredSession(authSession), (push) =>
          socket.emit('auth:sessionPush', push),
        );
      }
      // The settings are read again: the session may have taken a while, and the account may even have changed.
      this.#pushSettings(this.#readSettings());
    } catch (error) {
      console.error('[LocalServer] Handshake failed:', error);
      logAppError('ext_handshake_failed', { transport: 'socket', stage: 'handshake' });
      socket.emit('settings:error', refusal(messageOf(error) || 'Unknown error', 'handshake'));
    }
  }

  /** Sends the settings to an extension that connects but never makes its handshake. */
  sendWithoutHandshake(socket: Socket): void {
    try {
      const settings = copyOf(this.#needs.settingsManager.getSettings());
      if (validateSettings(settings)) {
        socket.emit('settings:fullState', this.#fullState(settings, 'timeout-fallback'));
      } else {
        socket.emit('settings:error', refusal('Desktop settings validation failed', 'handshake-timeout'));
      }
    } catch (error) {
      socket.emit('settings:error', refusal(messageOf(error), 'handshake-timeout'));
    }
  }

  /** Returns the answer to the handshake of an extension that polls. Only Safari's can sign in so. */
  async handshakeRest(
    fields: Record<string, unknown>,
    isInSafari: boolean,
    onConnected: (clientId: string) => void,
  ) {
    try {
      const connection = this.#recordPolling(fields.extensionInfo, isInSafari, onConnected);
      const data = this.#readSettings();
      if (!validateSettings(data)) {
        return { httpStatus: 500, success: false, error: 'Settings validation failed' };
      }
      this.#pushSettings(data);
      // Taken at the same moment as the settings, so that a change during the wait below shows in the next poll.
      const { settingsVersion } = this;
      const offered = offeredSession(fields.authSession);
      const authSession = isInSafari ? await this.#needs.sessions.reconcileRest(offered) : null;
      return { success: true, data, settingsVersion, ...connection, authSession, deltas: true };
    } catch (error) {
      logAppError('ext_handshake_failed', { transport: 'rest', stage: 'handshake' });
      throw error;
    }
  }

  #recordPolling(extensionInfo: unknown, isInSafari: boolean, onConnected: (clientId: string) => void) {
    const { clients, clock } = this.#needs;
    const resolvedBrowser = this.#resolve(extensionInfo, 'Safari');
    const permissions = permissionsOf(extensionInfo);
    const clientId = clients.addHttpClient(resolvedBrowser, permissions, clock.now(), isInSafari);
    this.#noteConnection(resolvedBrowser, permissions);
    onConnected(clientId);
    return { clientId, resolvedBrowser };
  }

  #recordSocket(socketId: string, extensionInfo: unknown): string {
    const { clients, clock } = this.#needs;
    try {
      const browser = this.#resolve(extensionInfo, 'Google Chrome');
      const permissions = permissionsOf(extensionInfo);
      clients.record({ socketId, browser, connectedAt: clock.now(), permissions });
      this.#noteConnection(browser, permissions);
      return browser;
    } catch (error) {
      console.error('[LocalServer] Could not record an extension:', error);
      return 'Google Chrome';
    }
  }

  #resolve(extensionInfo: unknown, fallback: string): string {
    const { clock, getRunningBrowsers } = this.#needs;
    return resolveBrowser(extensionInfo, fallback, { nowMs: clock.now(), getRunningBrowsers });
  }

  #noteConnection(browser: string, permissions: ExtensionPermissions | null): void {
    this.#needs.claims.checkAndClearUnclaimedOnNewConnection(browser);
    this.#needs.notifyStatus();
    if (permissions?.hasAllSitesAccess === false) this.onMissingPermissions.tell(browser);
  }

  // --- changes ------------------------------------------------------------------------------------------------

  /** Tells every extension but one what changed; without changes, the whole settings. */
  broadcastSettingsChange(exceptSocketId?: string | null, changes?: Partial<Settings> | null): void {
    this.settingsVersion += 1;
    const { clients, settingsManager } = this.#needs;
    if (clients.connectedClients.size === 0) return;
    const data = changes ?? settingsManager.getSettings();
    clients.emitToSockets('settings:fullState', this.#fullState(data, 'desktop-app'), exceptSocketId);
  }

  notifyWindowsOfSettings(changes: Partial<Settings>): void {
    this.#pushSettings(changes);
    if (!('current_break' in changes)) return;
    const current = changes.current_break;
    if (!current) {
      this.#tellBreakEnded();
      return;
    }
    const { end_time: endTime, duration } = current;
    if (!endTime) return;
    const leftMs = endTime - this.#needs.clock.now();
    if (leftMs <= 0) {
      this.#needs.settingsManager.endBreak().catch((error: unknown) => {
        console.error('[LocalServer] Could not end a break that is over:', error);
      });
      this.#tellBreakEnded();
    } else if (leftMs < LONGEST_BREAK_MS) {
      this.#needs.getMainWindow()?.push('break-started', { duration, endTime });
      this.onBreakChange.tell({ type: 'started', duration, endTime });
    }
  }

  #tellBreakEnded(): void {
    this.#needs.getMainWindow()?.push('break-ended');
    this.onBreakChange.tell({ type: 'ended' });
  }

  // --- polling ------------------------------------------------------------------------------------------------

  /** Null for an unknown client, which has to make its handshake first. */
  poll({ since_version, clientId, permissions }: Record<string, unknown>) {
    const { clients, clock } = this.#needs;
    const client = typeof clientId === 'string' ? clients.httpClients.get(clientId) : undefined;
    if (!client) return null;
    client.lastPoll = clock.now();
    if (permissions) this.#updatePermissions(clientId as string, permissions);

    const pendingEvents: PendingEvent[] = clients.takePendingEvents(clientId as string);
    const { settingsVersion } = this;
    const knownVersion = Number.parseInt(String(since_version), 10) || 0;
    if (settingsVersion === knownVersion && pendingEvents.length === 0) {
      return { changed: false, settingsVersion };
    }
    const data = this.#needs.settingsManager.getSettings();
    return { changed: true, data, settingsVersion, pendingEvents, deltas: true };
  }

  #updatePermissions(clientId: string, text: unknown): void {
    const connection = this.#needs.clients.connectedExtensions.get(clientId);
    let permissions: unknown;
    try {
      permissions = JSON.parse(String(text));
    } catch (error) {
      console.warn('[LocalServer] Unreadable permissions in a poll:', messageOf(error));
      return;
    }
    if (!connection || !isRecord(permissions) || isNestedTooDeeply(permissions)) return;
    const hadAccess = connection.permissions?.hasAllSitesAccess;
    connection.permissions = permissions;
    if (permissions.hasAllSitesAccess === hadAccess) return;
    this.#needs.notifyStatus();
    if (permissions.hasAllSitesAccess === false) this.onMissingPermissions.tell(connection.browser);
  }

  // --- shared by all ------------------------------------------------------------------------------------------

  #readSettings(): Record<string, unknown> {
    try {
      return copyOf(this.#needs.settingsManager.getSettings());
    } catch (error) {
      console.error('[LocalServer] Could not read the settings:', error);
      return {};
    }
  }

  #pushSettings(settings: Partial<Settings>): void {
    this.#needs.getMainWindow()?.push('settings-changed', settings);
  }

  /** `deltas` lets the extension report typed lines for as long as the latest settings say so. */
  #fullState(data: object, source: 'handshake' | 'timeout-fallback' | 'desktop-app') {
    return { data, timestamp: this.#needs.clock.now(), source, deltas: true };
  }
}

/** `validateSettings` corrects the object that it is given, so it gets a copy and never the live settings. */
const copyOf = (settings: object): Record<string, unknown> => ({ ...settings });

const permissionsOf = (extensionInfo: unknown): ExtensionPermissions | null =>
  isRecord(extensionInfo) && isRecord(extensionInfo.permissions) ? extensionInfo.permissions : null;

const refusal = (error: string, phase: 'handshake' | 'handshake-timeout') => ({
  success: false,
  error,
  phase,
});

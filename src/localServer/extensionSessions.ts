import type { AuthManager } from '../auth/index.ts';
import type { AccountSession } from '../bridge/channels/auth.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import type { ExtensionClients } from './extensionClients.ts';
import type { OfferedSession } from './payloads.ts';

/** What the extensions' sign-in asks of the account. */
export type ExtensionAccount = Pick<
  AuthManager,
  | 'hasSession'
  | 'hasValidSession'
  | 'isSessionDead'
  | 'ensureValidToken'
  | 'getSession'
  | 'adoptExternalSession'
  | 'mintSession'
>;

interface Needs {
  clients: ExtensionClients;
  getAccount(): ExtensionAccount | null;
  now(): number;
}

/**
 * Gives every extension a session of its own. This program's refresh token never leaves it: each refresh by one of
 * two holders spends the token of the other, and the backend, seeing it again, would end both sessions.
 */
export class ExtensionSessions {
  readonly #needs: Needs;

  constructor(needs: Needs) {
    this.#needs = needs;
  }

  async mintExtensionSession(): Promise<AccountSession | null> {
    try {
      const account = this.#needs.getAccount();
      if (!account?.hasSession()) return null;
      await account.ensureValidToken();
      const own = account.getSession();
      const session = own?.access_token ? await account.mintSession(own.access_token) : null;
      // If the person has signed out meanwhile, the browser must not stay signed in either.
      return own?.user?.id === account.getSession()?.user?.id ? session : null;
    } catch (error) {
      console.error('[LocalServer] Could not get a session for an extension:', error);
      return null;
    }
  }

  async mintAndPushToExtensions(): Promise<void> {
    const { clients } = this.#needs;
    if (!clients.hasAny()) return;
    const session = await this.mintExtensionSession();
    if (!session) return;
    clients.sendSession({ session }, this.#needs.now());
  }

  broadcastAuthSession(current: AccountSession | null, reason = 'update'): void {
    const { clients, now } = this.#needs;
    const session = current && {
      access_token: current.access_token,
      expires_at: current.expires_at,
      user: current.user,
    };
    clients.sendSession({ session, reason }, now());
  }

  /** Sends a new socket a session of this program's account, or adopts the extension's if the program's has died. */
  async reconcileSocket(offered: OfferedSession | null, send: (push: object) => void): Promise<void> {
    const account = this.#needs.getAccount();
    if (!account) return;
    await account.ensureValidToken();
    if (account.hasValidSession()) {
      const userId = account.getSession()?.user?.id;
      const isSamePerson = Boolean(offered && userId && offered.user?.id === userId);
      if (isSamePerson && offered?.refresh_token) return;
      const session = await this.mintExtensionSession();
      if (session) send({ session, timestamp: this.#needs.now() });
    } else if (offered?.refresh_token && account.isSessionDead()) {
      // Adopting the session counts as a sign-in, after which every extension is sent a session.
      await this.#adopt(account, offered, 'socket');
    }
  }

  /** The session to answer the handshake of Safari's extension with. */
  async reconcileRest(offered: OfferedSession | null): Promise<AccountSession | null> {
    const account = this.#needs.getAccount();
    if (!account) return null;
    if (account.hasSession() && !account.isSessionDead()) return this.mintExtensionSession();
    // Somebody who signed out stays signed out, whatever an extension still holds.
    if (!offered || !account.isSessionDead()) return null;
    return (await this.#adopt(account, offered, 'rest')) ? this.mintExtensionSession() : null;
  }

  /** Takes over a session that an extension sends unasked. */
  async adoptFromSocket(offered: OfferedSession | null): Promise<void> {
    const account = this.#needs.getAccount();
    if (account && offered) await this.#adopt(account, offered, 'socket');
  }

  async #adopt(
    account: ExtensionAccount,
    offered: OfferedSession,
    transport: 'socket' | 'rest',
  ): Promise<boolean> {
    try {
      return await account.adoptExternalSession(offered);
    } catch (error) {
      console.error("[LocalServer] Could not adopt an extension's session:", error);
      logAppError('ext_handshake_failed', { transport, stage: 'adopt' });
      return false;
    }
  }
}

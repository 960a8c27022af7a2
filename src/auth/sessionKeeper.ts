import {
  extractUserFromJwt,
  getTokenTimeRemaining,
  messageOf,
  refreshMarginSec,
  shouldRefreshToken,
  tokenLifetimeSec,
} from '@workmosaic/shared';
import type { AccountSession, AccountUser, SessionDeadInfo } from '../bridge/channels/auth.ts';
import { appConfig } from '../utils/appConfig.ts';
import { logAppError } from '../utils/appErrorsLogger.ts';
import { sendWithToken } from '../utils/sendWithToken.ts';
import type { Slots } from '../utils/slots.ts';
import { UnreadableFile } from '../utils/storedFile.ts';
import { systemTimers, type Timers } from '../utils/timers.ts';
import { within } from '../utils/within.ts';
import { initAuthEventsLogger, logAuthEvent } from './authEventsLogger.ts';
import { type AnswerBody, type AuthAnswer, postAuth, publicHeaders, sessionFrom } from './authRequests.ts';
import {
  clearPersistedSession,
  initAuthSessionStore,
  readPersistedSession,
  writePersistedSession,
} from './authSessionStore.ts';
import { linkDeviceToAccount } from './linkDeviceToAccount.ts';
import { classifyRefreshError, refreshFailureText } from './refreshFailures.ts';
import { RefreshSchedule } from './refreshSchedule.ts';
import { setAccessTokenProvider } from './supabaseClient.ts';

export const ACCESS_TOKEN_MIN_REMAINING_SEC = 60;

const REFRESH_LIMIT_MS = 15_000;
const SIGN_OUT_LIMIT_MS = 5000;
/** With either status the service refuses a token that is invalid or has expired, depending on which part answers. */
const REFUSED_TOKEN = new Set<number | undefined>([401, 403]);
/** Start-up goes on without the answer of a slow backend; the refresh ends behind it. */
const STARTUP_PATIENCE_MS = 1500;
/** Differences below this come from the time that an answer travels, not from a wrong clock. */
const CLOCK_TOLERANCE_MS = 60_000;
const PERSIST_RETRY_MS = 30_000;
/** A token that is refused although it is this young has not expired: another one would be refused too. */
const RENEWAL_TRUSTED_MS = 600_000;

export type SessionState = 'none' | 'active' | 'dead';
export type AuthReason = 'signin' | 'refresh' | 'logout' | 'failure' | 'user-change' | 'session-dead';
export type AuthCallback = (session: AccountSession | null, reason: AuthReason) => unknown;
/** An order of the person or an extension to sign in or out; see `isOvertaken`. */
export type SignInOrder = number;

export interface SessionKeeperNeeds {
  userDataDir: string;
  getDeviceId(): string | null;
  services: Slots<{ extensionManager: { fetchExtensions(): Promise<unknown> } }>;
  now?: () => number;
  timers?: Timers;
}

/**
 * Holds the signed-in session and is the only holder of its refresh token. Every refresh consumes that token, and a
 * consumed one presented again ends the session: so there is one refresh at a time, and memory is corrected from disk
 * only by a later session, never by an older token that may lie there.
 */
export class SessionKeeper {
  protected readonly needs: SessionKeeperNeeds;
  protected readonly timers: Timers;
  protected readonly now: () => number;

  session: AccountSession | null = null;
  sessionState: SessionState = 'none';
  readonly #authCallbacks = new Set<AuthCallback>();
  #initializationPromise: Promise<boolean> | null = null;
  #sessionDeadAt: number | null = null;
  #sessionDeadAtBoot = false;
  #initializing = false;
  #refreshPromise: Promise<boolean> | null = null;
  readonly #schedule: RefreshSchedule;
  /** How far the backend's clock is ahead of this computer's, when one of them is wrong. */
  #clockOffsetMs = 0;
  /** The latest token that was fetched because the one before was refused. */
  #renewal: { token: string; atMs: number } | null = null;

  #ordersGiven = 0;
  #newestOrderCarriedOut: SignInOrder = 0;
  #signingOut: SignInOrder | null = null;

  constructor(needs: SessionKeeperNeeds) {
    this.needs = needs;
    this.timers = needs.timers ?? systemTimers;
    this.now = needs.now ?? Date.now;
    this.#schedule = new RefreshSchedule(this.timers, {
      refresh: () => this.refreshSession(),
      remainingSec: () => this.#remainingSec(),
      marginSec: () => this.#marginSec(),
      canRefresh: () => this.sessionState === 'active' && Boolean(this.session?.refresh_token),
      isRefreshing: () => this.#refreshPromise !== null,
    });
    if (!appConfig.supabaseAnonKey) console.error('[AUTH] No public key of the backend is configured');
  }

  get supabaseUrl(): string {
    return appConfig.supabaseUrl;
  }

  // --- start ------------------------------------------------------------------------------------------------

  /**
   * Loads the stored session; true when it is there and not dead. Fails with `UnreadableFile` when it is there but
   * can't be read now.
   */
  initialize(): Promise<boolean> {
    this.#initializationPromise ??= this.#loadStoredSession();
    return this.#initializationPromise;
  }

  async #loadStoredSession(): Promise<boolean> {
    this.#initializing = true;
    try {
      const { userDataDir } = this.needs;
      initAuthEventsLogger(userDataDir, this.now);
      setAccessTokenProvider(
        () => this.getAccessTokenForRequests(),
        (refused) => this.renewRefusedToken(refused),
      );
      const stored = await initAuthSessionStore(userDataDir);
      if (!stored) return false;
      this.session = { ...stored, user: stored.user ?? extractUserFromJwt(stored.access_token) };
      this.sessionState = 'active';
      this.startPeriodicRefresh();
      if (!this.isTokenValid() && stored.refresh_token) {
        await within(STARTUP_PATIENCE_MS, this.refreshSession(), this.timers);
      }
      return this.sessionState === 'active';
    } catch (error) {
      if (error instanceof UnreadableFile) throw error;
      logAppError('auth_init_failed', { message: messageOf(error) });
      return false;
    } finally {
      this.#initializing = false;
    }
  }

  // --- listeners --------------------------------------------------------------------------------------------

  addAuthCallback(callback: AuthCallback): void {
    this.#authCallbacks.add(callback);
  }

  removeAuthCallback(callback: AuthCallback): void {
    this.#authCallbacks.delete(callback);
  }

  /** Doesn't wait for the listeners: only what each does before its first wait is done when this returns. */
  notifyAuthCallbacks(session: AccountSession | null, reason: AuthReason = 'signin'): void {
    for (const callback of this.#authCallbacks) {
      try {
        callback(session, reason);
      } catch (error) {
        console.error('[AUTH] A listener failed:', error);
      }
    }
    if (reason !== 'signin' || !session?.user?.id) return;
    void this.linkDeviceIdToUserSettings(session);
    void this.fetchExtensionsAfterLogin();
  }

  /** Names the first device of an account in its row. Never fails. */
  async linkDeviceIdToUserSettings(session: AccountSession): Promise<void> {
    try {
      const deviceId = this.needs.getDeviceId();
      if (session.user?.id && deviceId) await linkDeviceToAccount(session.user.id, deviceId, this.now());
    } catch (error) {
      console.error('[AUTH] Could not link this device to the account:', messageOf(error));
    }
  }

  async fetchExtensionsAfterLogin(): Promise<void> {
    try {
      await this.needs.services.extensionManager?.fetchExtensions();
    } catch (error) {
      console.error('[AUTH] Could not fetch the list of extensions:', messageOf(error));
    }
  }

  // --- what others ask --------------------------------------------------------------------------------------

  getSession(): AccountSession | null {
    return this.session;
  }

  getCurrentUser(): AccountUser | null {
    return this.session?.user ?? null;
  }

  hasSession(): boolean {
    return Boolean(this.session?.access_token);
  }

  isAuthenticated(): boolean {
    return this.hasSession();
  }

  isSessionDead(): boolean {
    return this.sessionState === 'dead';
  }

  isTokenValid(): boolean {
    if (!this.session?.access_token) return false;
    const { access_token, expires_at } = this.session;
    if (expires_at)
      return !shouldRefreshToken(expires_at, this.#backendNow(), tokenLifetimeSec(access_token));
    console.warn('[AUTH] The session says nothing of its expiry');
    return true;
  }

  hasValidSession(): boolean {
    return !this.isSessionDead() && this.hasSession() && this.isTokenValid();
  }

  /** `since` is null when the death was found at start: nobody knows when it came. */
  getSessionDeadInfo(): SessionDeadInfo | null {
    if (!this.isSessionDead()) return null;
    const since = this.#sessionDeadAtBoot ? null : this.#sessionDeadAt;
    return { email: this.session?.user?.email ?? '', since };
  }

  /** True when a usable access token is there, refreshed first if need be. */
  async ensureValidToken(): Promise<boolean> {
    if (this.isSessionDead() || !this.hasSession()) return false;
    return this.isTokenValid() || this.refreshSession();
  }

  /**
   * The data client's token, asked for before each of its requests: answered from memory unless it is about to
   * expire, and never by a request of its own while failed refreshes wait for their next turn.
   */
  async getAccessTokenForRequests(): Promise<string | null> {
    if (this.sessionState !== 'active' || !this.session?.access_token) return null;
    const remainingSec = this.#remainingSec() ?? Infinity;
    const leastSec = Math.min(ACCESS_TOKEN_MIN_REMAINING_SEC, this.#marginSec());
    if (remainingSec > leastSec || this.#schedule.isBackingOff) {
      return this.session.access_token;
    }
    await this.refreshSession();
    return this.sessionState === 'active' ? (this.session?.access_token ?? null) : null;
  }

  /** For callers whose request was refused with 401 or 403. */
  async refreshOnDemand(): Promise<boolean> {
    if (this.isSessionDead()) return false;
    if (this.session?.refresh_token) return this.refreshSession();
    await this.handleAuthFailure('No refresh token available');
    return false;
  }

  /**
   * For a call that was answered with status 401, as this computer's clock may hide that its token has expired: the same
   * person's next token, or null when it would help nothing.
   */
  async renewRefusedToken(refused: string): Promise<string | null> {
    if (this.session?.access_token === refused) {
      const renewal = this.#renewal;
      const isYoung = renewal?.token === refused && Math.abs(this.now() - renewal.atMs) < RENEWAL_TRUSTED_MS;
      if (isYoung || this.#schedule.isBackingOff || !(await this.refreshSession())) return null;
      this.#renewal = { token: this.session.access_token, atMs: this.now() };
    }
    if (this.sessionState !== 'active' || !this.session) return null;
    const { access_token, user } = this.session;
    return access_token !== refused && extractUserFromJwt(refused)?.id === user?.id ? access_token : null;
  }

  // --- signing in and out -----------------------------------------------------------------------------------

  /** Numbers an order to sign in or out at the moment it is given. */
  protected takeOrder(): SignInOrder {
    this.#ordersGiven += 1;
    return this.#ordersGiven;
  }

  /** Whether a later order was carried out first. A slow answer must not bring back who was signed in before. */
  protected isOvertaken(order: SignInOrder): boolean {
    return order < this.#newestOrderCarriedOut;
  }

  /** A session that is being ended on the backend is still there for as long as that takes. */
  protected isSigningOut(): boolean {
    return this.#signingOut === this.#newestOrderCarriedOut;
  }

  /** Makes a new session the current one and tells everybody. False when the order came too late. */
  protected establish(
    session: AccountSession,
    order: SignInOrder,
    source: 'relogin' | 'handshake_adopt' = 'relogin',
  ): boolean {
    if (this.isOvertaken(order)) return false;
    this.#newestOrderCarriedOut = order;
    this.session = session;
    this.#transitionToActive(source);
    this.#persistSession();
    this.notifyAuthCallbacks(session, 'signin');
    this.startPeriodicRefresh();
    return true;
  }

  #transitionToActive(source: 'relogin' | 'handshake_adopt'): void {
    const wasDead = this.isSessionDead();
    this.sessionState = 'active';
    this.#sessionDeadAt = null;
    this.#sessionDeadAtBoot = false;
    this.#schedule.noteSuccess();
    if (wasDead) logAuthEvent({ evt: 'session_recovered', source });
  }

  /** Ends this device's session on the backend, while other devices stay signed in, and then drops it here. */
  async signOut(): Promise<void> {
    const order = this.takeOrder();
    const { session } = this;
    this.#newestOrderCarriedOut = order;
    if (session?.access_token) {
      this.#signingOut = order;
      await within(SIGN_OUT_LIMIT_MS, this.#endAtService(session), this.timers);
    }
    if (!this.isOvertaken(order)) this.#dropSession('logout');
  }

  /** The service lets only a valid token end its session, so an expired one is renewed for this. Never fails. */
  async #endAtService({ access_token, refresh_token }: AccountSession): Promise<void> {
    const end = async (token: string) => {
      const headers = { Authorization: `Bearer ${token}`, apikey: appConfig.supabaseAnonKey };
      const request = { limitMs: SIGN_OUT_LIMIT_MS, headers };
      return (await this.post('/auth/v1/logout?scope=local', request).catch(() => null))?.status;
    };
    const isExpired = (this.#remainingSec() ?? Infinity) <= 0;
    if (!isExpired && !REFUSED_TOKEN.has(await end(access_token))) return;
    if (!refresh_token || this.isSessionDead()) return;
    const answer = await this.#requestRefresh(refresh_token, SIGN_OUT_LIMIT_MS).catch(() => null);
    if (answer?.body.access_token) await end(answer.body.access_token);
  }

  async handleAuthFailure(reason = 'Authentication failed'): Promise<void> {
    console.error('[AUTH] Session dropped:', reason);
    this.#newestOrderCarriedOut = this.takeOrder();
    this.#dropSession('failure');
  }

  #dropSession(reason: AuthReason): void {
    this.session = null;
    this.sessionState = 'none';
    this.#schedule.noteSuccess();
    if (!clearPersistedSession()) this.#persistLater(null);
    this.stopPeriodicRefresh();
    this.notifyAuthCallbacks(null, reason);
  }

  /** An independent session of the person whose access token this is, or null. */
  async mintSession(accessToken = this.session?.access_token): Promise<AccountSession | null> {
    if (!accessToken) return null;
    const failed = (stage: string, detail: unknown) => {
      console.error('[AUTH] No session of our own was given:', detail);
      logAppError('auth_mint_failed', { stage });
      return null;
    };
    try {
      const mint = (token: string) =>
        this.post('/functions/v1/mint-auth-session', {
          limitMs: REFRESH_LIMIT_MS,
          headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
        });
      const renew = (refused: string) => this.renewRefusedToken(refused);
      const { ok, status, text, body } = await sendWithToken(accessToken, mint, renew);
      if (!ok) return failed('mint_http', `HTTP ${status} ${text}`);
      if (!body.access_token || !body.refresh_token) return failed('mint_incomplete', 'tokens are missing');
      return this.receive(body);
    } catch (error) {
      return failed('mint_threw', error);
    }
  }

  // --- refreshing -------------------------------------------------------------------------------------------

  /** One refresh at a time: whoever asks meanwhile shares its outcome. */
  refreshSession(): Promise<boolean> {
    this.#refreshPromise ??= this.#refresh().finally(() => {
      this.#refreshPromise = null;
    });
    return this.#refreshPromise;
  }

  async #refresh(): Promise<boolean> {
    if (!this.session?.refresh_token || this.isSessionDead() || this.isSigningOut()) return false;
    const order = this.#newestOrderCarriedOut;
    const isBoot = this.#initializing;

    if ((await this.#takeOverStored()) && this.isTokenValid()) return true;
    const grant = this.session?.refresh_token;
    if (!grant || this.#newestOrderCarriedOut !== order) return this.hasValidSession();
    const answer = await this.#requestRefresh(grant).catch((error: Error & { reason?: string }) => error);

    // Signed in or out meanwhile: the answer is about a session that is no longer this program's.
    if (this.#newestOrderCarriedOut !== order) return this.hasValidSession();
    if (answer instanceof Error) return this.#refreshFailed(answer.reason ?? answer.message);
    const { ok, status, body } = answer;
    if (!ok || !body.access_token) {
      if (classifyRefreshError(status, body) === 'transient') {
        return this.#refreshFailed(refreshFailureText(status, body), status);
      }
      if (await this.#takeOverStored()) return this.isTokenValid() || this.#refresh();
      if (this.#newestOrderCarriedOut !== order) return this.hasValidSession();
      logAuthEvent({ evt: 'refresh_terminal', status, body });
      this.#markSessionDead(isBoot);
      return false;
    }

    // An answer without a new refresh token has not consumed the old one.
    this.session = this.receive({ ...body, refresh_token: body.refresh_token || grant });
    this.#persistSession();
    this.#noteRefreshed(this.session);
    return true;
  }

  #noteRefreshed(session: AccountSession): void {
    this.#schedule.noteSuccess();
    logAuthEvent({ evt: 'refresh_ok', expires_at: session.expires_at });
    this.notifyAuthCallbacks(session, 'refresh');
    this.#schedule.continue();
  }

  /**
   * Goes on with the stored session where another computer has renewed it, which has spent the token in memory. In many
   * companies a person finds the same files on each. False when there is no later one.
   */
  async #takeOverStored(): Promise<boolean> {
    const stored = await readPersistedSession();
    const { user, expires_at, refresh_token } = this.session ?? {};
    if (!stored?.refresh_token || stored.refresh_token === refresh_token) return false;
    const isLater = (stored.expires_at ?? 0) > (expires_at ?? 0);
    if (!isLater || !stored.user || stored.user.id !== user?.id) return false;
    this.session = stored;
    this.#noteRefreshed(stored);
    return true;
  }

  #requestRefresh(refresh_token: string, limitMs = REFRESH_LIMIT_MS): Promise<AuthAnswer> {
    return this.post('/auth/v1/token?grant_type=refresh_token', {
      limitMs,
      headers: publicHeaders(),
      body: { refresh_token },
    });
  }

  /** Never ends a session: without a verdict on its token it is tried again, for as long as it takes. */
  #refreshFailed(error: string, status?: number): false {
    const consecutive = this.#schedule.noteFailure(status === undefined);
    logAuthEvent({ evt: 'refresh_transient', consecutive, status, error });
    return false;
  }

  /** The stored session stays: it says whom to ask for a new sign-in. */
  #markSessionDead(atBoot: boolean): void {
    if (this.isSessionDead()) return;
    this.sessionState = 'dead';
    this.#sessionDeadAt = this.now();
    this.#sessionDeadAtBoot = atBoot;
    this.stopPeriodicRefresh();
    logAuthEvent({ evt: 'session_dead', user_id: this.session?.user?.id });
    this.notifyAuthCallbacks(this.session, 'session-dead');
  }

  /** A failed write leaves a consumed token on disk, which the next start could not use: worth trying until it works. */
  #persistSession(): void {
    if (writePersistedSession(this.session) || writePersistedSession(this.session)) return;
    logAuthEvent({ evt: 'session_persist_failed' });
    logAppError('auth_persist_failed');
    this.#persistLater(this.session);
  }

  #persistLater(unwritten: AccountSession | null): void {
    this.timers.after(PERSIST_RETRY_MS, () => {
      if (this.session !== unwritten) return;
      const isStored = unwritten ? writePersistedSession(unwritten) : clearPersistedSession();
      if (!isStored) this.#persistLater(unwritten);
    });
  }

  startPeriodicRefresh(): void {
    this.#schedule.start();
  }

  stopPeriodicRefresh(): void {
    this.#schedule.stop();
  }

  notifySuspend(): void {
    this.#schedule.suspend();
  }

  notifyResume(): void {
    this.#schedule.resume();
  }

  startRearmWatchdog(): void {
    this.#schedule.startWatchdog();
  }

  stopRearmWatchdog(): void {
    this.#schedule.stopWatchdog();
  }

  // --- the service ------------------------------------------------------------------------------------------

  protected post(
    path: string,
    request: { limitMs: number; headers: Record<string, string>; body?: object },
  ): Promise<AuthAnswer> {
    return postAuth({ path, timers: this.timers, ...request });
  }

  /** The session of an answer. A lifetime beside the expiry tells how wrong this computer's clock is. */
  protected receive(answer: AnswerBody, user?: unknown): AccountSession {
    const { expires_at, expires_in } = answer;
    if (typeof expires_at === 'number' && typeof expires_in === 'number') {
      const offsetMs = (expires_at - expires_in) * 1000 - this.now();
      this.#clockOffsetMs = Math.abs(offsetMs) > CLOCK_TOLERANCE_MS ? offsetMs : 0;
    }
    return sessionFrom(answer, user);
  }

  #backendNow(): number {
    return this.now() + this.#clockOffsetMs;
  }

  /** Seconds that the access token is still good for; null when nobody said. */
  #remainingSec(): number | null {
    const expiresAt = this.session?.expires_at;
    return expiresAt ? getTokenTimeRemaining(expiresAt, this.#backendNow()) : null;
  }

  #marginSec(): number {
    return refreshMarginSec(this.session && tokenLifetimeSec(this.session.access_token));
  }
}

import { z } from 'zod';
import type { AccountSession, AuthChannels, SignInResult } from '../bridge/channels/auth.ts';
import { type Fault, type Handlers, registerHandlers } from '../bridge/handlers.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import type { AuthManager } from './authManager.ts';

type Maybe<Service> = Service | null | undefined;

/** Each getter is asked at the moment of a request and answers nothing while its service is absent. */
export interface AuthHandlerDeps {
  getAuthManager(): Maybe<AuthManager>;
  getSettingsManager(): Maybe<{ account: { whenTransitionSettled(): Promise<void> } }>;
  getLocalServer(): Maybe<{ getPrimaryExtensionBrowser(): string | null }>;
}

type AccountChannels = Omit<AuthChannels, 'sync:hasConnectedClients' | 'command:dispatch'>;

const UNAVAILABLE: SignInResult = { success: false, error: 'Authentication system not available' };

const refuse = ({ message }: Fault): SignInResult => ({ success: false, error: message });

export function registerAuthHandlers(registry: ChannelRegistry, deps: AuthHandlerDeps) {
  const { getAuthManager } = deps;

  /** Answers a sign-in once the settings are the new person's, so that the page may change them at once. */
  const settled = async (signIn: (auth: AuthManager) => Promise<SignInResult>): Promise<SignInResult> => {
    const auth = getAuthManager();
    if (!auth) return UNAVAILABLE;
    const result = await signIn(auth);
    if (result.success && result.session) await deps.getSettingsManager()?.account.whenTransitionSettled();
    return result;
  };

  const handlers: Handlers<keyof AccountChannels, unknown> = {
    'auth:signIn': {
      args: [z.string(), z.string()],
      refuse,
      handle: (_sender, email, password) => settled((auth) => auth.signIn(email, password)),
    },
    'auth:signUp': {
      args: [z.string(), z.string()],
      refuse,
      handle: (_sender, email, password) => settled((auth) => auth.signUp(email, password)),
    },
    'auth:verifyEmailOtp': {
      args: [z.string(), z.string(), z.string().optional()],
      refuse,
      handle: (_sender, email, code, type) => settled((auth) => auth.verifyEmailOtp(email, code, type)),
    },
    'auth:signInWithGoogle': () => {
      const openInBrowser = deps.getLocalServer()?.getPrimaryExtensionBrowser() ?? null;
      return settled((auth) => auth.signInWithGoogle({ openInBrowser }));
    },
    'auth:sendEmailOtp': {
      args: [z.string()],
      refuse,
      handle: async (_sender, email) => (await getAuthManager()?.sendEmailOtp(email)) ?? UNAVAILABLE,
    },
    'auth:resendSignupConfirmation': {
      args: [z.string()],
      refuse,
      handle: async (_sender, email) =>
        (await getAuthManager()?.resendSignupConfirmation(email)) ?? UNAVAILABLE,
    },
    'auth:cancelGoogleSignIn': () => {
      getAuthManager()?.giveUpSignIns();
      return { success: true };
    },
    'auth:signOut': async () => {
      const auth = getAuthManager();
      await auth?.signOut();
      return Boolean(auth);
    },
    'auth:getSession': async (): Promise<AccountSession | null> => {
      const auth = getAuthManager();
      await auth?.ensureValidToken();
      return auth?.getSession() ?? null;
    },
    'auth:isAuthenticated': () => getAuthManager()?.isAuthenticated() ?? false,
    'auth:isSessionDead': () => getAuthManager()?.isSessionDead() ?? false,
    'auth:getSessionDeadInfo': () => getAuthManager()?.getSessionDeadInfo() ?? null,
    'auth:getCurrentUser': () => getAuthManager()?.getCurrentUser() ?? null,
  };
  return registerHandlers(registry, handlers);
}

/** Tells the pages whether any browser extension is connected. */
export function registerSyncHandlers(
  registry: ChannelRegistry,
  { getLocalServer }: { getLocalServer(): Maybe<{ connectedClients: { readonly size: number } }> },
) {
  return registerHandlers(registry, {
    'sync:hasConnectedClients': () => (getLocalServer()?.connectedClients.size ?? 0) > 0,
  });
}

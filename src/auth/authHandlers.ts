import { z } from 'zod';
import type { AccountSession, AuthChannels, SignInResult } from '../bridge/channels/auth.ts';
import { type Fault, type Handlers, registerHandlers } from '../bridge/handlers.ts';
import type { ChannelRegistry } from '../platform/platform.ts';
import type { Slots } from '../utils/slots.ts';
import type { AuthManager } from './authManager.ts';

export interface AuthHandlerDeps {
  services: Slots<{
    authManager: AuthManager;
    settingsManager: { account: { whenTransitionSettled(): Promise<void> } };
    localServer: { getPrimaryExtensionBrowser(): string | null };
  }>;
}

type AccountChannels = Omit<AuthChannels, 'sync:hasConnectedClients' | 'command:dispatch'>;

const UNAVAILABLE: SignInResult = { success: false, error: 'Authentication system not available' };

const refuse = ({ message }: Fault): SignInResult => ({ success: false, error: message });

export function registerAuthHandlers(registry: ChannelRegistry, { services }: AuthHandlerDeps) {
  /** Answers a sign-in once the settings are the new person's, so that the page may change them at once. */
  const settled = async (signIn: (auth: AuthManager) => Promise<SignInResult>): Promise<SignInResult> => {
    const auth = services.authManager;
    if (!auth) return UNAVAILABLE;
    const result = await signIn(auth);
    if (result.success && result.session) await services.settingsManager?.account.whenTransitionSettled();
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
      const openInBrowser = services.localServer?.getPrimaryExtensionBrowser() ?? null;
      return settled((auth) => auth.signInWithGoogle({ openInBrowser }));
    },
    'auth:sendEmailOtp': {
      args: [z.string()],
      refuse,
      handle: async (_sender, email) => (await services.authManager?.sendEmailOtp(email)) ?? UNAVAILABLE,
    },
    'auth:resendSignupConfirmation': {
      args: [z.string()],
      refuse,
      handle: async (_sender, email) =>
        (await services.authManager?.resendSignupConfirmation(email)) ?? UNAVAILABLE,
    },
    'auth:cancelGoogleSignIn': () => {
      services.authManager?.giveUpSignIns();
      return { success: true };
    },
    'auth:signOut': async () => {
      const auth = services.authManager;
      await auth?.signOut();
      return Boolean(auth);
    },
    'auth:getSession': async (): Promise<AccountSession | null> => {
      const auth = services.authManager;
      await auth?.ensureValidToken();
      return auth?.getSession() ?? null;
    },
    'auth:isAuthenticated': () => services.authManager?.isAuthenticated() ?? false,
    'auth:isSessionDead': () => services.authManager?.isSessionDead() ?? false,
    'auth:getSessionDeadInfo': () => services.authManager?.getSessionDeadInfo() ?? null,
    'auth:getCurrentUser': () => services.authManager?.getCurrentUser() ?? null,
  };
  return registerHandlers(registry, handlers);
}

/** Tells the pages whether any browser extension is connected. */
export function registerSyncHandlers(
  registry: ChannelRegistry,
  { services }: { services: Slots<{ localServer: { connectedClients: { readonly size: number } } }> },
) {
  return registerHandlers(registry, {
    'sync:hasConnectedClients': () => (services.localServer?.connectedClients.size ?? 0) > 0,
  });
}

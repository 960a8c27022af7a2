/** The backend's record of a person. It may hold more than is read here. */
export interface AccountUser {
  id: string;
  email?: string;
  name?: string;
  user_metadata?: { name?: string; full_name?: string; avatar_url?: string };
}

export interface AccountSession {
  access_token: string;
  /** Null or empty when the session can't be renewed. */
  refresh_token: string | null;
  /** Epoch seconds. */
  expires_at?: number | null;
  user: AccountUser | null;
}

/** The answer of every way of signing in. */
export type SignInResult =
  | { success: true; session?: AccountSession; needsConfirmation?: true; message?: string }
  | { success: false; error: string; code?: string };

/** A session that the backend ended: whose it was, and since when nothing is recorded (epoch ms, if known). */
export interface SessionDeadInfo {
  email: string;
  since: number | null;
}

/** Requests about the account. */
export interface AuthChannels {
  'auth:signIn': (email: string, password: string) => SignInResult;
  'auth:signUp': (email: string, password: string) => SignInResult;
  'auth:sendEmailOtp': (email: string) => SignInResult;
  'auth:verifyEmailOtp': (email: string, token: string, type?: string) => SignInResult;
  'auth:resendSignupConfirmation': (email: string) => SignInResult;
  'auth:signOut': () => boolean;
  'auth:getSession': () => AccountSession | null;
  'auth:isAuthenticated': () => boolean;
  'auth:signInWithGoogle': () => SignInResult;
  /** Gives up every sign-in that has no answer yet, also by e-mail. */
  'auth:cancelGoogleSignIn': () => { success: true };
  'auth:getCurrentUser': () => AccountUser | null;
  'auth:isSessionDead': () => boolean;
  'auth:getSessionDeadInfo': () => SessionDeadInfo | null;
  'sync:hasConnectedClients': () => boolean;
  'command:dispatch': (command: unknown) => { ok: true } | { ok: false; error: string };
}

/** Requests about the account. */
export interface AuthChannels {
  'auth:signIn': (email: string, password: string) => unknown;
  'auth:signUp': (email: string, password: string) => unknown;
  'auth:sendEmailOtp': (email: string) => unknown;
  'auth:verifyEmailOtp': (email: string, token: string, type?: string) => unknown;
  'auth:resendSignupConfirmation': (email: string) => unknown;
  'auth:signOut': () => unknown;
  'auth:getSession': () => unknown;
  'auth:isAuthenticated': () => unknown;
  'auth:signInWithGoogle': () => unknown;
  'auth:cancelGoogleSignIn': () => unknown;
  'auth:getCurrentUser': () => unknown;
  'auth:isSessionDead': () => unknown;
  'auth:getSessionDeadInfo': () => unknown;
  'sync:hasConnectedClients': () => unknown;
  'command:dispatch': (command: unknown) => { ok: true } | { ok: false; error: string };
}

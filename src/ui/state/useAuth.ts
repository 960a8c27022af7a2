import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { AccountUser, SessionDeadInfo } from '../../bridge/channels/auth.ts';
import { identifyAnalyticsUser, resetAnalyticsIdentity } from '../analytics/index.ts';
import { desktopApi } from '../desktopApi.ts';
import type { EarlyAnswer } from '../firstAnswers.ts';

const POST_AUTH_DELAY_MS = 500;

export function useAuth(early?: EarlyAnswer<AccountUser>) {
  const [user, setUser] = useState<AccountUser | null>(() => early?.peek() ?? null);
  const [isAuthenticated, setAuthenticated] = useState(user !== null);
  const [isCheckingAuth, setCheckingAuth] = useState(true);
  const [showAuthModal, setShowAuthModal] = useState(false);
  const [authModalSignUp, setAuthModalSignUp] = useState(false);
  const [sessionDeadInfo, setSessionDeadInfo] = useState<SessionDeadInfo | null>(null);
  const pendingAction = useRef<(() => void) | null>(null);

  useEffect(() => {
    const api = desktopApi();
    if (!api) return setCheckingAuth(false);
    let gone = false;
    let actionTimer: ReturnType<typeof setTimeout> | undefined;

    // An answer that comes after a sign-out would bring the person back.
    let latestRead = 0;
    const readUser = async () => {
      const read = ++latestRead;
      try {
        const current = await api.auth.getCurrentUser();
        if (!gone && read === latestRead) setUser(current);
        return current;
      } catch (error) {
        console.error('[useAuth] Failed to read the user:', error);
        return undefined;
      }
    };

    const readDeadSession = async (current: AccountUser | null | undefined) => {
      try {
        if (!(await api.auth.isSessionDead()) || gone) return;
        const info = await api.auth.getSessionDeadInfo();
        setSessionDeadInfo({ email: info?.email || current?.email || '', since: info?.since ?? null });
        setShowAuthModal(true);
      } catch (error) {
        console.error('[useAuth] Failed to read the session:', error);
      }
    };

    const identifySession = async () => {
      try {
        const session = await api.auth.getSession();
        if (session?.user) await identifyAnalyticsUser(session);
      } catch (error) {
        console.warn('[useAuth] Failed to identify the user:', error);
      }
    };

    const checkAtStart = async () => {
      try {
        const known = early?.take();
        const signedIn = known !== undefined || Boolean(await api.auth.isAuthenticated());
        if (gone) return;
        setAuthenticated(signedIn);
        if (!signedIn) {
          setUser(null);
          return setShowAuthModal(true);
        }
        await readDeadSession(known ?? (await readUser()));
        await identifySession();
      } catch (error) {
        console.error('[useAuth] Failed to check the account:', error);
        if (!gone) setShowAuthModal(true);
      } finally {
        if (!gone) setCheckingAuth(false);
      }
    };

    const removers = [
      api.auth.onSessionDead((info) => {
        setSessionDeadInfo({ email: info?.email ?? '', since: info?.since ?? null });
        setShowAuthModal(true);
      }),
      api.auth.onAuthStateChange((session) => {
        setAuthenticated(Boolean(session));
        if (!session) {
          console.log('[useAuth] User logged out, resetting auth state');
          latestRead++;
          setUser(null);
          resetAnalyticsIdentity();
          setShowAuthModal(true);
          return;
        }
        // Another person's name and rows go at once, not when the answer arrives.
        setUser((known) => (known && session.user && known.id !== session.user.id ? session.user : known));
        void readUser();
        setSessionDeadInfo(null);
        setShowAuthModal(false);
        void identifyAnalyticsUser(session);
        const action = pendingAction.current;
        pendingAction.current = null;
        if (action) actionTimer = setTimeout(action, POST_AUTH_DELAY_MS);
      }),
    ];
    void checkAtStart();

    return () => {
      gone = true;
      clearTimeout(actionTimer);
      for (const remove of removers) remove();
    };
  }, [early]);

  const login = useCallback((signUp = false) => {
    setAuthModalSignUp(signUp);
    setShowAuthModal(true);
  }, []);

  const logout = useCallback(async () => {
    try {
      await desktopApi()?.auth.signOut();
    } catch (error) {
      console.error('[useAuth] Failed to sign out:', error);
      throw error;
    }
    setAuthenticated(false);
    setUser(null);
    login(false);
  }, [login]);

  const dismissAuthModal = useCallback(() => {
    setShowAuthModal(false);
    setAuthModalSignUp(false);
    pendingAction.current = null;
  }, []);

  const setPendingPostAuthAction = useCallback((action: () => void) => {
    pendingAction.current = action;
  }, []);

  return useMemo(
    () => ({
      isAuthenticated,
      user,
      isCheckingAuth,
      showAuthModal,
      authModalSignUp,
      sessionDeadInfo,
      login,
      logout,
      dismissAuthModal,
      setPendingPostAuthAction,
    }),
    [
      isAuthenticated,
      user,
      isCheckingAuth,
      showAuthModal,
      authModalSignUp,
      sessionDeadInfo,
      login,
      logout,
      dismissAuthModal,
      setPendingPostAuthAction,
    ],
  );
}

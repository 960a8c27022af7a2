import { useEffect, useState, useSyncExternalStore } from 'react';
import { RouterProvider } from 'react-router-dom';
import { AuthModal, SESSION_EXPIRED } from '../account/index.ts';
import { captureEvent, identifyAnalyticsUser } from '../analytics/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { Toasts } from '../kit/index.ts';
import { AccessibilityToast, SetupToasts, SetupWindowPrompt } from '../setup/index.ts';
import { useAuthState, useSettingsState } from '../state/index.ts';
import { SupportAssistant, WhatsNewModal } from '../support/index.ts';
import { ProductTour } from '../tour/index.ts';
import { useRequest } from '../useRequest.ts';
import { useTheme } from '../useTheme.ts';
import { appRouter } from './router.tsx';
import { useTimeZoneChange } from './useTimeZoneChange.ts';

/** The notes of a version that this device hasn't shown yet; asking marks them as seen. */
function usePendingNotes() {
  const [version, setVersion] = useState<string | null>(null);
  useEffect(() => {
    let gone = false;
    const api = desktopApi();
    api?.whatsNew
      .shouldShow()
      .then((answer) => {
        if (gone || !answer?.show) return;
        setVersion(answer.version);
        api.whatsNew.markSeen().catch(() => undefined);
        captureEvent('whats_new_shown', { version: answer.version });
      })
      .catch(() => undefined);
    return () => {
      gone = true;
    };
  }, []);
  return [version, () => setVersion(null)] as const;
}

/** The frame stands around the router, and so has to ask it from outside. */
const useShownPath = () => useSyncExternalStore(appRouter.subscribe, () => appRouter.state.location.pathname);

/** The signed-in frame: the routed pages, and what may appear above them. */
export function AppContent() {
  const auth = useAuthState();
  const { settings } = useSettingsState();
  const { answer: tourPending = false } = useRequest('tour', () => desktopApi()?.productTour.shouldShow());
  const [notesVersion, closeNotes] = usePendingNotes();
  const [tourActive, setTourActive] = useState(false);
  const [promptOpen, setPromptOpen] = useState(false);
  useTheme(settings.theme);
  useTimeZoneChange(settings.timezone);

  const onAuthSuccess = async (session: unknown) => {
    const { user } = (session ?? {}) as { user?: { id?: string } };
    if (!user) return;
    await identifyAnalyticsUser({ user }).catch((error) => console.warn('[App] Identify failed:', error));
    captureEvent('user_authenticated');
  };

  // Nothing beside the tour can be pressed while it runs, so it waits for the dialogs.
  const isFree = !auth.isCheckingAuth && !auth.showAuthModal && notesVersion === null;
  const quiet = notesVersion !== null || tourActive || auth.showAuthModal;
  const isHome = useShownPath() === '/';
  // On Home, the setup card says the same.
  const hidesToasts = quiet || promptOpen || isHome;
  return (
    <>
      <RouterProvider router={appRouter} />
      <Toasts />
      <AuthModal
        isOpen={auth.showAuthModal}
        onClose={auth.dismissAuthModal}
        onAuthSuccess={onAuthSuccess}
        defaultSignUp={auth.authModalSignUp}
        prefillEmail={auth.sessionDeadInfo?.email}
        contextMessage={auth.sessionDeadInfo ? SESSION_EXPIRED : undefined}
      />
      {notesVersion !== null && !auth.showAuthModal && (
        <WhatsNewModal version={notesVersion} onClose={closeNotes} />
      )}
      <ProductTour
        enabled={tourPending && isFree}
        signedIn={auth.isAuthenticated}
        onActiveChange={setTourActive}
      />
      <AccessibilityToast suspended={hidesToasts} />
      <SetupToasts suspended={hidesToasts} />
      <SetupWindowPrompt suspended={quiet} onOpenChange={setPromptOpen} />
      <SupportAssistant onNavigate={(path, state) => void appRouter.navigate(path, { state })} />
    </>
  );
}

import { type FormEvent, useEffect, useRef, useState } from 'react';
import type { SignInResult } from '../../bridge/channels/auth.ts';
import type { DesktopApi } from '../../bridge/desktopApi.ts';
import { desktopApi } from '../desktopApi.ts';
import { Button, Dialog, Note, TextField } from '../kit/index.ts';
import { ownMessageOf } from '../pageErrors.ts';
import { BrowserWait } from './BrowserWait.tsx';
import { CodeForm } from './CodeForm.tsx';
import { GoogleLogo } from './GoogleLogo.tsx';
import { isUnconfirmed, refusalText } from './refusalText.ts';

const HANDOVER_DELAY_MS = 1000;

/** Why the person is asked to sign in again. */
export const SESSION_EXPIRED =
  'Your session has expired. Your time is kept on this computer, and is named once you sign in again.';

/** A request that fails reads like a refusal. */
async function ask(request: (auth: DesktopApi['auth']) => Promise<SignInResult>): Promise<SignInResult> {
  try {
    const answer = await request(desktopApi()!.auth);
    return answer ?? { success: false, error: '' };
  } catch (failure) {
    return { success: false, error: ownMessageOf(failure) || 'An unexpected error occurred' };
  }
}

interface AuthModalProps {
  isOpen: boolean;
  onClose: () => void;
  onAuthSuccess: (session: unknown) => void;
  defaultSignUp?: boolean;
  prefillEmail?: string;
  /** Present when the session died: the dialog then asks to sign in again. */
  contextMessage?: string;
}

export function AuthModal(props: AuthModalProps) {
  const {
    isOpen,
    onClose,
    onAuthSuccess,
    defaultSignUp = false,
    prefillEmail = '',
    contextMessage = '',
  } = props;
  const [isSignUp, setSignUp] = useState(defaultSignUp);
  const [email, setEmail] = useState('');
  const [password, setPassword] = useState('');
  /** The account waits for its address to be confirmed. */
  const [awaitsCode, setAwaitsCode] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const [awaitsBrowser, setAwaitsBrowser] = useState(false);
  const [error, setError] = useState('');
  const [information, setInformation] = useState('');
  const handover = useRef(onAuthSuccess);
  handover.current = onAuthSuccess;
  /** An answer to an earlier attempt, given up with the dialog, changes nothing here. */
  const newestAttempt = useRef<symbol>(undefined);
  const beginAttempt = () => {
    const attempt = Symbol();
    newestAttempt.current = attempt;
    setBusy(true);
    setError('');
    return { isOver: () => newestAttempt.current !== attempt };
  };

  useEffect(() => {
    if (!isOpen) return;
    setSignUp(contextMessage ? false : defaultSignUp);
    if (prefillEmail) setEmail((typed) => typed || prefillEmail);
  }, [isOpen, defaultSignUp, prefillEmail, contextMessage]);

  // The outcome of an earlier sign-in says nothing about the next one.
  useEffect(() => {
    if (!isOpen) return;
    newestAttempt.current = undefined;
    setBusy(false);
    setAwaitsBrowser(false);
    setError('');
    setInformation('');
    setAwaitsCode(false);
  }, [isOpen]);

  const succeed = (session: unknown, text: string) => {
    setInformation(text);
    // The next person at this computer must not be one click away from this account.
    setPassword('');
    setTimeout(() => handover.current(session), HANDOVER_DELAY_MS);
  };

  const proceed = async (request: Parameters<typeof ask>[0]) => {
    const attempt = beginAttempt();
    setInformation('');
    const answer = await ask(request);
    if (attempt.isOver()) return;
    setBusy(false);
    if (answer.success && answer.needsConfirmation) setAwaitsCode(true);
    else if (answer.success) succeed(answer.session, 'Authentication successful!');
    else {
      setError(refusalText(answer.error) || 'Authentication failed');
      if (answer.code === 'ACCOUNT_EXISTS') setSignUp(false);
      if (isUnconfirmed(answer.error)) setAwaitsCode(true);
    }
  };

  const signIn = () => proceed((auth) => auth.signIn(email, password));
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!email || !password) return setError('Please fill in all fields');
    return isSignUp ? proceed((auth) => auth.signUp(email, password)) : signIn();
  };
  const resendCode = async () => {
    const attempt = beginAttempt();
    const answer = await ask((auth) => auth.resendSignupConfirmation(email));
    if (attempt.isOver()) return false;
    setBusy(false);
    if (!answer.success) setError(answer.error || 'Could not resend code.');
    return answer.success;
  };

  const signInWithGoogle = async () => {
    const attempt = beginAttempt();
    setInformation('');
    setAwaitsBrowser(true);
    const answer = await ask((auth) => auth.signInWithGoogle());
    if (attempt.isOver()) return;
    setBusy(false);
    setAwaitsBrowser(false);
    if (answer.success) return succeed(answer.session, 'Google sign-in successful!');
    if (answer.code === 'OAUTH_TIMEOUT') setError('Sign-in took too long. Try again.');
    else if (answer.code !== 'OAUTH_CANCELLED') setError(answer.error || 'Google sign-in failed');
  };

  const clear = () => {
    setEmail('');
    setPassword('');
    setError('');
    setInformation('');
  };

  const giveUp = () => void desktopApi()?.auth.cancelGoogleSignIn();
  const close = () => {
    if (isBusy) giveUp();
    newestAttempt.current = undefined;
    clear();
    setBusy(false);
    onClose();
  };

  const outcome = (
    <>
      {error && <Note tone="bad">{error}</Note>}
      {information && <Note tone="good">{information}</Note>}
    </>
  );
  return (
    <Dialog
      open={isOpen}
      onClose={close}
      insistent
      topmost
      width="narrow"
      title={contextMessage ? 'Sign in again' : 'Welcome to Workmosaic'}
      description={isSignUp ? 'Create your account' : 'Sign in to continue'}
    >
      <div className="flex flex-col gap-4">
        {contextMessage && <Note tone="warn">{contextMessage}</Note>}
        {awaitsCode ? (
          <>
            <CodeForm
              email={email}
              isBusy={isBusy}
              onBack={() => {
                setAwaitsCode(false);
                clear();
              }}
              onCode={(code) => proceed((auth) => auth.verifyEmailOtp(email, code, 'signup'))}
              onLinkOpened={signIn}
              onResend={resendCode}
            />
            {outcome}
          </>
        ) : awaitsBrowser ? (
          <BrowserWait onReopen={signInWithGoogle} onCancel={giveUp} />
        ) : (
          <>
            <Button size="large" disabled={isBusy} icon={<GoogleLogo />} onClick={signInWithGoogle}>
              Continue with Google
            </Button>
            <div className="flex items-center gap-3 text-12 text-faint before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line">
              or continue with email
            </div>
            <form onSubmit={submit} noValidate className="flex flex-col gap-3">
              <TextField
                label="Email"
                type="email"
                autoComplete="email"
                placeholder="you@example.com"
                required
                disabled={isBusy}
                value={email}
                onChange={(event) => setEmail(event.target.value)}
              />
              <TextField
                label="Password"
                type="password"
                autoComplete={isSignUp ? 'new-password' : 'current-password'}
                placeholder="At least 6 characters"
                minLength={6}
                required
                disabled={isBusy}
                value={password}
                onChange={(event) => setPassword(event.target.value)}
              />
              {outcome}
              <Button type="submit" look="primary" size="large" busy={isBusy} className="mt-1">
                {isBusy ? 'Please wait...' : isSignUp ? 'Sign Up' : 'Sign In'}
              </Button>
            </form>
            <Button
              look="quiet"
              disabled={isBusy}
              onClick={() => {
                setSignUp(!isSignUp);
                clear();
              }}
            >
              {isSignUp ? 'Already have an account? Sign in' : "Don't have an account? Sign up"}
            </Button>
          </>
        )}
      </div>
    </Dialog>
  );
}

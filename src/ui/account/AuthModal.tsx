import { ONE_HOUR_MS } from '@workmosaic/shared';
import { type FormEvent, useEffect, useRef, useState } from 'react';
import { desktopApi } from '../desktopApi.ts';
import { Button, Dialog, Note, TextField } from '../kit/index.ts';
import { ownMessageOf } from '../pageErrors.ts';
import { formatLocalTime } from '../time/index.ts';
import { GoogleLogo } from './GoogleLogo.tsx';

const HANDOVER_DELAY_MS = 1000;

/** Why the person is asked to sign in again, and what it has cost since. */
export function sessionExpiredMessage(since: number | null, nowMs = Date.now()): string {
  if (!since) {
    return 'Workmosaic stopped recording because your session expired. Sign in again to start tracking.';
  }
  const hours = Math.floor((nowMs - since) / ONE_HOUR_MS);
  const cost = hours >= 1 ? ` That is ${hours} ${hours === 1 ? 'hour' : 'hours'} of untracked time.` : '';
  return `Workmosaic stopped recording at ${formatLocalTime(since)} because your session expired.${cost} Sign in again to start tracking.`;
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
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const [information, setInformation] = useState('');
  const handover = useRef(onAuthSuccess);
  handover.current = onAuthSuccess;

  useEffect(() => {
    if (!isOpen) return;
    setSignUp(contextMessage ? false : defaultSignUp);
    if (prefillEmail) setEmail((typed) => typed || prefillEmail);
  }, [isOpen, defaultSignUp, prefillEmail, contextMessage]);

  // The outcome of an earlier sign-in says nothing about the next one.
  useEffect(() => {
    if (!isOpen) return;
    setError('');
    setInformation('');
  }, [isOpen]);

  const succeed = (session: unknown, text: string) => {
    setInformation(text);
    // Whoever opens the dialog next at this computer must not be one click away from this account.
    setPassword('');
    setTimeout(() => handover.current(session), HANDOVER_DELAY_MS);
  };

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (!email || !password) return setError('Please fill in all fields');
    setBusy(true);
    setError('');
    setInformation('');
    try {
      const auth = desktopApi()?.auth;
      const answer = await (isSignUp ? auth?.signUp : auth?.signIn)?.(email, password);
      if (!answer?.success) setError(answer?.error || 'Authentication failed');
      else if (answer.needsConfirmation) {
        setInformation('Please check your email to confirm your account before signing in.');
        setSignUp(false);
        setPassword('');
      } else succeed(answer.session, 'Authentication successful!');
    } catch (failure) {
      setError(ownMessageOf(failure) || 'An unexpected error occurred');
    }
    setBusy(false);
  };

  const signInWithGoogle = async () => {
    setBusy(true);
    setError('');
    setInformation('Opening your browser for sign-in…');
    const failed = (reason: string) => {
      setInformation('');
      setError(reason);
    };
    try {
      const answer = await desktopApi()?.auth.signInWithGoogle();
      if (answer?.success) succeed(answer.session, 'Google sign-in successful!');
      else if (answer?.code === 'OAUTH_CANCELLED') failed('');
      else if (answer?.code === 'OAUTH_TIMEOUT') failed('Sign-in took too long. Try again.');
      else failed(answer?.error || 'Google sign-in failed');
    } catch (failure) {
      failed(ownMessageOf(failure) || 'Google sign-in failed');
    }
    setBusy(false);
  };

  const clear = () => {
    setEmail('');
    setPassword('');
    setError('');
    setInformation('');
  };

  const close = () => {
    if (isBusy) void desktopApi()?.auth.cancelGoogleSignIn();
    clear();
    setBusy(false);
    onClose();
  };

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
          {error && <Note tone="bad">{error}</Note>}
          {information && <Note tone="good">{information}</Note>}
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
      </div>
    </Dialog>
  );
}

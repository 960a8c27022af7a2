import { useEffect, useRef, useState } from 'react';
import type { AccountSession, SignInResult } from '../../bridge/channels/auth.ts';
import type { DesktopApi } from '../../bridge/desktopApi.ts';
import { CODE_DIGITS, isUnconfirmed, refusalText } from '../account/index.ts';
import { captureEvent } from '../analytics/index.ts';
import { desktopApi } from '../desktopApi.ts';
import { ownMessageOf } from '../pageErrors.ts';

export const MIN_PASSWORD_CHARS = 6;

export type SignInAction = 'google' | 'email_password' | 'email_otp';

type NextStep = 'confirm' | 'sign in' | undefined;

const capture = (event: string, properties = {}) =>
  captureEvent(`auth_${event}`, { surface: 'onboarding', ...properties });

/** A call that fails reads like a refusal, with the code "EXCEPTION". */
async function ask(request: (auth: DesktopApi['auth']) => Promise<SignInResult>) {
  try {
    const api = desktopApi();
    const answer = api && (await request(api.auth));
    return answer?.success
      ? { ...answer, refusal: undefined }
      : { refusal: { reason: answer?.error, code: answer?.code } };
  } catch (failure) {
    return { refusal: { reason: ownMessageOf(failure), code: 'EXCEPTION' } };
  }
}

type Answer = Awaited<ReturnType<typeof ask>>;

const wordsOf = ({ refusal }: Answer, otherwise: string) =>
  refusalText(refusal?.reason) ||
  (refusal?.code === 'EXCEPTION' ? 'An unexpected error occurred' : otherwise);

/** The three ways to an account. `onSession` isn't called once the screen has gone. */
export function useSignIn(onSession: (session: AccountSession, action: SignInAction) => unknown) {
  const [error, setError] = useState('');
  const [isSubmitting, setSubmitting] = useState(false);
  const [awaitsBrowser, setAwaitsBrowser] = useState(false);
  const live = useRef({
    onSession,
    isShown: true,
    unanswered: 0,
    newestAttempt: undefined as symbol | undefined,
  });
  live.current.onSession = onSession;

  const cancelGoogle = () =>
    void desktopApi()
      ?.auth.cancelGoogleSignIn()
      .catch(() => undefined);

  // biome-ignore lint/correctness/useExhaustiveDependencies: only for the screen's end
  useEffect(() => {
    live.current.isShown = true;
    return () => {
      live.current.isShown = false;
      if (live.current.unanswered > 0) cancelGoogle();
    };
  }, []);

  /** What has no answer when the person leaves the screen must not sign them in later. */
  const askForSession = async (request: Parameters<typeof ask>[0]) => {
    live.current.unanswered += 1;
    const answer = await ask(request);
    live.current.unanswered -= 1;
    return answer;
  };

  /** True when the answer holds a session. */
  const succeeds = async (answer: Answer, event: string, action: SignInAction) => {
    if (answer.refusal || !answer.session) return false;
    capture(event);
    if (live.current.isShown) await live.current.onSession(answer.session, action);
    return true;
  };
  const fail = (answer: Answer, event: string, otherwise: string) => {
    setError(wordsOf(answer, otherwise));
    capture(event, { reason: answer.refusal?.reason });
  };
  const whileSubmitting = async <Result>(work: () => Promise<Result>) => {
    setSubmitting(true);
    setError('');
    return work().finally(() => setSubmitting(false));
  };

  const withGoogle = async () => {
    const attempt = Symbol();
    live.current.newestAttempt = attempt;
    setAwaitsBrowser(true);
    setError('');
    capture('google_started');
    const answer = await askForSession((auth) => auth.signInWithGoogle());
    if (!(await succeeds(answer, 'google_success', 'google'))) {
      if (answer.refusal?.code === 'OAUTH_CANCELLED') capture('google_cancelled');
      else if (answer.refusal?.code === 'OAUTH_TIMEOUT') {
        capture('google_timed_out');
        setError('Sign-in took too long. Try again.');
      } else {
        capture('google_failed', answer.refusal);
        setError(answer.refusal?.reason || 'Sign-in failed. Try again.');
      }
    }
    // "Reopen browser" ends the attempt before it, while the person goes on waiting.
    if (live.current.newestAttempt !== attempt) return;
    live.current.newestAttempt = undefined;
    setAwaitsBrowser(false);
  };

  /** This and `signIn` answer what the person has to do next, if it is another thing than to try again. */
  const signUp = async (email: string, password: string): Promise<NextStep> => {
    capture('email_signup_started');
    const answer = await askForSession((auth) => auth.signUp(email, password));
    if (await succeeds(answer, 'email_signup_confirmed_inline', 'email_password')) return undefined;
    if (!answer.refusal && answer.needsConfirmation) return 'confirm';
    fail(answer, 'email_signup_failed', 'Sign-up failed. Try again.');
    return answer.refusal?.code === 'ACCOUNT_EXISTS' ? 'sign in' : undefined;
  };

  const signIn = async (email: string, password: string): Promise<NextStep> => {
    capture('email_signin_started');
    const answer = await askForSession((auth) => auth.signIn(email, password));
    if (await succeeds(answer, 'email_signin_succeeded', 'email_password')) return undefined;
    fail(answer, 'email_signin_failed', 'Sign-in failed. Check your credentials.');
    return isUnconfirmed(answer.refusal?.reason) ? 'confirm' : undefined;
  };

  const withPassword = async (email: string, password: string, isSignUp: boolean) => {
    if (!email || !password) return setError('Fill in your email and password');
    if (isSignUp && password.length < MIN_PASSWORD_CHARS)
      return setError('Password must be at least 6 characters');
    return whileSubmitting(() => (isSignUp ? signUp : signIn)(email, password));
  };

  const withCode = async (email: string, code: string) => {
    if (code.length < CODE_DIGITS.least) return setError('Enter the code from your email');
    await whileSubmitting(async () => {
      const answer = await askForSession((auth) => auth.verifyEmailOtp(email, code, 'signup'));
      if (await succeeds(answer, 'email_otp_verified', 'email_otp')) return;
      fail(answer, 'email_otp_verify_failed', "Code didn't match. Check your email and try again.");
    });
  };

  /** Answers whether a new code was sent. */
  const resendCode = (email: string) =>
    whileSubmitting(async () => {
      const { refusal } = await ask((auth) => auth.resendSignupConfirmation(email));
      if (refusal) setError(refusal.reason || 'Could not resend code.');
      return !refusal;
    });

  const clearError = () => setError('');
  return {
    error,
    clearError,
    isSubmitting,
    awaitsBrowser,
    withGoogle,
    cancelGoogle,
    withPassword,
    withCode,
    resendCode,
  };
}

export type SignIn = ReturnType<typeof useSignIn>;

import { Mail } from 'lucide-react';
import { useState } from 'react';
import { AccountForm, BrowserWait, CodeForm, GoogleLogo } from '../account/index.ts';
import { Button, TextField } from '../kit/index.ts';
import { MIN_PASSWORD_CHARS, type SignIn } from './useSignIn.ts';

function Choices({ onGoogle, onEmail }: { onGoogle: () => void; onEmail: () => void }) {
  return (
    <div className="flex flex-col gap-2">
      <Button size="large" icon={<GoogleLogo />} className="[&_svg]:size-5!" onClick={onGoogle}>
        Continue with Google
      </Button>
      <p className="flex items-center gap-3 text-12 text-faint before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line">
        or
      </p>
      <Button size="large" icon={<Mail />} onClick={onEmail}>
        Continue with Email
      </Button>
      <p className="mt-1 text-12 text-soft">
        Invited to a team? Sign in with the address the invite went to.
      </p>
    </div>
  );
}

interface PasswordFormProps {
  signIn: SignIn;
  onBack: () => void;
  onCodeSent: (email: string, password: string) => void;
}

function PasswordForm(props: PasswordFormProps) {
  const { signIn } = props;
  const [isSignUp, setSignUp] = useState(true);
  const [email, setEmail] = useState('');
  const [password, setPassword] = useState('');
  const submit = async () => {
    const next = await signIn.withPassword(email, password, isSignUp);
    if (next === 'confirm') props.onCodeSent(email, password);
    // The error that says why stays, and so does what was typed.
    if (next === 'sign in') setSignUp(false);
  };
  const flip = () => {
    setSignUp(!isSignUp);
    signIn.clearError();
  };
  return (
    <AccountForm isBusy={signIn.isSubmitting} backLabel="Back" onBack={props.onBack} onSubmit={submit}>
      <TextField
        label="Email"
        hideLabel
        type="email"
        autoComplete="email"
        placeholder="Email address"
        required
        value={email}
        onChange={(event) => setEmail(event.target.value)}
      />
      <TextField
        label="Password"
        hideLabel
        type="password"
        autoComplete={isSignUp ? 'new-password' : 'current-password'}
        placeholder={isSignUp ? 'Password (min 6 characters)' : 'Password'}
        required
        minLength={isSignUp ? MIN_PASSWORD_CHARS : undefined}
        value={password}
        onChange={(event) => setPassword(event.target.value)}
      />
      <Button type="submit" look="primary" size="large" busy={signIn.isSubmitting}>
        {isSignUp ? 'Sign Up' : 'Sign In'}
      </Button>
      <Button look="quiet" size="small" onClick={flip}>
        {isSignUp ? 'Already have an account? Sign in' : "Don't have an account? Sign up"}
      </Button>
    </AccountForm>
  );
}

type Mode = { name: 'idle' | 'form' } | { name: 'code'; email: string; password: string };

export function SignInArea({ signIn }: { signIn: SignIn }) {
  const [mode, setMode] = useState<Mode>({ name: 'idle' });
  const show = (name: 'idle' | 'form') => () => {
    setMode({ name });
    signIn.clearError();
  };
  if (signIn.awaitsBrowser)
    return <BrowserWait onReopen={signIn.withGoogle} onCancel={signIn.cancelGoogle} />;
  if (mode.name === 'code') {
    const { email, password } = mode;
    return (
      <CodeForm
        email={email}
        isBusy={signIn.isSubmitting}
        onBack={show('idle')}
        onCode={(code) => signIn.withCode(email, code)}
        onLinkOpened={() => signIn.withPassword(email, password, false)}
        onResend={() => signIn.resendCode(email)}
      />
    );
  }
  if (mode.name === 'idle') return <Choices onGoogle={signIn.withGoogle} onEmail={show('form')} />;
  return (
    <PasswordForm
      signIn={signIn}
      onBack={show('idle')}
      onCodeSent={(email, password) => setMode({ name: 'code', email, password })}
    />
  );
}

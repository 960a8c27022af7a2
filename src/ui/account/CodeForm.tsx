import { useState } from 'react';
import { Button, TextField } from '../kit/index.ts';
import { AccountForm } from './AccountForm.tsx';

/** The backend's settings decide how many digits the mailed code has. */
export const CODE_DIGITS = { least: 6, most: 10 };

interface CodeFormProps {
  email: string;
  isBusy: boolean;
  onBack: () => void;
  onCode: (code: string) => unknown;
  onLinkOpened: () => unknown;
  /** Answers whether a new code was sent. */
  onResend: () => Promise<boolean>;
}

/** Confirms a new account's address by the mailed code. */
export function CodeForm({ email, isBusy, onBack, onCode, onLinkOpened, onResend }: CodeFormProps) {
  const [code, setCode] = useState('');
  const [isResent, setResent] = useState(false);
  const resend = async () => {
    setCode('');
    setResent(false);
    setResent(await onResend());
  };
  return (
    <AccountForm
      isBusy={isBusy}
      backLabel="Use a different email"
      onBack={onBack}
      onSubmit={() => onCode(code)}
    >
      <p role="status" className="wrap-anywhere text-soft">
        {isResent
          ? 'We sent a new code. Enter the one that came last to '
          : 'Enter the code we just sent to '}
        <strong className="font-medium text-text">{email}</strong> to confirm your email. If the mail holds
        only a link, open it and come back.
      </p>
      <TextField
        label="Code"
        hideLabel
        inputMode="numeric"
        autoComplete="one-time-code"
        placeholder="12345678"
        required
        value={code}
        onChange={(event) => setCode(event.target.value.replace(/\D/g, '').slice(0, CODE_DIGITS.most))}
        className="tabular text-center text-15 tracking-[0.4em]"
      />
      <Button
        type="submit"
        look="primary"
        size="large"
        busy={isBusy}
        disabled={code.length < CODE_DIGITS.least}
      >
        Verify and continue
      </Button>
      <Button onClick={onLinkOpened}>I opened the link</Button>
      <Button look="quiet" size="small" onClick={resend}>
        Didn't get a code? Resend
      </Button>
    </AccountForm>
  );
}

import { act, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, it, vi } from 'vitest';
import { TooltipArea } from '../kit/index.ts';
import { pass, withStandIn } from '../testing/testPage.tsx';
import { AuthModal } from './AuthModal.tsx';

const password = () => screen.getByLabelText<HTMLInputElement>('Password');
const email = () => screen.getByLabelText<HTMLInputElement>('Email');

function aDialog(props: Partial<Parameters<typeof AuthModal>[0]> = {}) {
  const onAuthSuccess = vi.fn();
  const element = (isOpen: boolean) => (
    <TooltipArea>
      <AuthModal isOpen={isOpen} onClose={vi.fn()} onAuthSuccess={onAuthSuccess} {...props} />
    </TooltipArea>
  );
  const { rerender } = render(element(true));
  return { onAuthSuccess, show: (isOpen: boolean) => rerender(element(isOpen)) };
}

it('keeps the address but never the password after a sign-in', async () => {
  vi.useFakeTimers();
  const session = { user: { id: 'ada' } };
  const { sent } = withStandIn({ 'auth:signIn': { success: true, session } });
  const { onAuthSuccess, show } = aDialog();
  fireEvent.change(email(), { target: { value: 'ada@example.com' } });
  fireEvent.change(password(), { target: { value: 'correct horse' } });
  fireEvent.click(screen.getByRole('button', { name: 'Sign In' }));
  await pass(0);
  expect(sent('auth:signIn')).toEqual([['ada@example.com', 'correct horse']]);
  show(false);
  await pass(1000);
  expect(onAuthSuccess).toHaveBeenCalledWith(session);
  show(true);
  expect([email().value, password().value]).toEqual(['ada@example.com', '']);
  expect(screen.queryByText('Authentication successful!')).toBeNull();
});

it('asks somebody whose session died to sign in again, and shows why that failed', async () => {
  withStandIn({ 'auth:signIn': { success: false, error: 'Wrong password' } });
  aDialog({ defaultSignUp: true, contextMessage: 'It expired.', prefillEmail: 'ada@example.com' });
  screen.getByRole('heading', { name: 'Sign in again' });
  const user = userEvent.setup();
  await user.type(password(), 'wrong{Enter}');
  expect((await screen.findByRole('alert')).textContent).toBe('Wrong password');
  expect(email().value).toBe('ada@example.com');
});

it('ends a sign-in in the browser when it is closed', async () => {
  const { sent } = withStandIn({ 'auth:signInWithGoogle': new Promise(() => undefined) });
  aDialog();
  const user = userEvent.setup();
  await user.click(screen.getByRole('button', { name: 'Continue with Google' }));
  await user.keyboard('{Escape}');
  expect(sent('auth:cancelGoogleSignIn')).toHaveLength(0);
  await user.click(screen.getByRole('button', { name: 'Close' }));
  expect(sent('auth:cancelGoogleSignIn')).toHaveLength(1);
});

it('offers another try while the browser says nothing, and the other ways once that is cancelled', async () => {
  const attempts: ((answer: object) => void)[] = [];
  const { sent } = withStandIn({
    'auth:signInWithGoogle': () => new Promise((end) => attempts.push(end)),
    'auth:cancelGoogleSignIn': () => attempts[1]({ success: false, code: 'OAUTH_CANCELLED' }),
  });
  aDialog();
  const user = userEvent.setup();
  await user.click(screen.getByRole('button', { name: 'Continue with Google' }));
  await user.click(screen.getByRole('button', { name: 'Reopen browser' }));
  await act(async () => attempts[0]({ success: false, code: 'OAUTH_CANCELLED' }));
  await user.click(screen.getByRole('button', { name: 'Cancel' }));
  expect([sent('auth:signInWithGoogle').length, email().disabled]).toEqual([2, false]);
});

it('shows no refusal of a sign-in that was given up', async () => {
  let refuse = (_answer: object) => {};
  const { sent } = withStandIn({ 'auth:signIn': () => new Promise((answer) => (refuse = answer)) });
  const { show } = aDialog();
  const user = userEvent.setup();
  await user.type(email(), 'ada@example.com');
  await user.type(password(), 'correct horse{Enter}');
  await user.click(screen.getByRole('button', { name: 'Close' }));
  expect(sent('auth:cancelGoogleSignIn')).toHaveLength(1);
  show(false);
  show(true);
  await user.type(email(), 'grace@example.com');
  await act(async () => refuse({ success: false, error: 'Invalid login credentials' }));
  expect(screen.queryByRole('alert')).toBeNull();
  expect(email().value).toBe('grace@example.com');
});

it('turns to signing in when the address may have an account, and keeps what was typed', async () => {
  withStandIn({ 'auth:signUp': { success: false, error: 'Sign in instead.', code: 'ACCOUNT_EXISTS' } });
  aDialog({ defaultSignUp: true });
  const user = userEvent.setup();
  await user.type(email(), 'ada@example.com');
  await user.type(password(), 'correct horse{Enter}');
  expect((await screen.findByRole('alert')).textContent).toBe('Sign in instead.');
  screen.getByRole('button', { name: 'Sign In' });
  expect([email().value, password().value]).toEqual(['ada@example.com', 'correct horse']);
});

it('takes the mailed code of an account that is not confirmed yet', async () => {
  const session = { user: { id: 'ada' } };
  const answers = [
    { success: false, error: 'Token has expired or is invalid' },
    { success: true, session },
  ];
  const { sent } = withStandIn({
    'auth:signIn': { success: false, error: 'Email not confirmed' },
    'auth:verifyEmailOtp': () => answers.shift(),
  });
  aDialog();
  const user = userEvent.setup();
  await user.type(email(), 'ada@example.com');
  await user.type(password(), 'correct horse{Enter}');
  await user.type(await screen.findByLabelText('Code'), '123456{Enter}');
  expect((await screen.findByRole('alert')).textContent).toMatch(/^This code is wrong or too old/);
  await user.type(screen.getByLabelText('Code'), '78{Enter}');
  await screen.findByText('Authentication successful!');
  expect(sent('auth:verifyEmailOtp')).toEqual([
    ['ada@example.com', '123456', 'signup'],
    ['ada@example.com', '12345678', 'signup'],
  ]);
});

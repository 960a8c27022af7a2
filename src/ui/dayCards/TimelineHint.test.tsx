import { screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, it } from 'vitest';
import { useAuthState } from '../state/index.ts';
import { drawInApp, withStandIn } from '../testing/testPage.tsx';
import { TimelineHint } from './index.ts';

function SignInDialog() {
  const { showAuthModal, dismissAuthModal } = useAuthState();
  return showAuthModal ? <button type="button" onClick={dismissAuthModal} aria-label="Close" /> : null;
}

it('promises a timeline only to who is signed in, and leads everybody else to the sign-in', async () => {
  withStandIn();
  const { unmount } = await drawInApp(<TimelineHint />);
  expect((await screen.findByRole('status')).textContent).toContain('within 1 hour');
  unmount();

  withStandIn({}, 'signed-out');
  await drawInApp(
    <>
      <TimelineHint />
      <SignInDialog />
    </>,
  );
  expect((await screen.findByRole('status')).textContent).toContain('Nothing is recorded');
  await userEvent.click(await screen.findByRole('button', { name: 'Close' }));
  await userEvent.click(screen.getByRole('button', { name: 'Sign in' }));
  await screen.findByRole('button', { name: 'Close' });
});

import { screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, it, vi } from 'vitest';
import { useAuthState } from '../state/index.ts';
import { drawInApp, pass, withStandIn } from '../testing/testPage.tsx';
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

it('says that the timeline is read when that takes long, and not that there is none', async () => {
  vi.useFakeTimers();
  withStandIn({ 'stats:getSnapshot': () => new Promise(() => undefined) });
  await drawInApp(<TimelineHint />);
  expect(screen.queryByRole('status')).toBeNull();
  await pass(1000);
  expect(screen.getByRole('status').textContent).toBe('Reading your timeline…');
});

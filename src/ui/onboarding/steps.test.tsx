import { act, fireEvent, render, screen } from '@testing-library/react';
import { describe, expect, it, vi } from 'vitest';
import { captureEvent } from '../analytics/index.ts';
import { TooltipArea } from '../kit/index.ts';
import { SETTINGS_ANSWERS } from '../standIn/settingsScreens.ts';
import { pass, withStandIn } from '../testing/testPage.tsx';
import { OnboardingV2Root } from './index.ts';
import { STEP_CHANGE_MS } from './OnboardingV2Provider.tsx';

vi.mock('../analytics/index.ts', { spy: true });

const SESSION = { success: true, session: { user: { id: 'ada', email: 'ada@example.com' } } };

async function press(name: string | RegExp, role = 'button') {
  await act(async () => fireEvent.click(screen.getAllByRole(role, { name }).at(-1)!));
  await pass(STEP_CHANGE_MS);
}
const field = (label: string) => screen.getByLabelText<HTMLInputElement>(label);
const type = (label: string, value: string) => fireEvent.change(field(label), { target: { value } });
async function enter(label: string, value: string) {
  type(label, value);
  await act(async () => fireEvent.submit(field(label).form!));
  await pass(STEP_CHANGE_MS);
}
const events = (name: string) =>
  vi
    .mocked(captureEvent)
    .mock.calls.filter(([event]) => event === name)
    .map(([, properties]) => properties);

async function begin(step: number, answers: Parameters<typeof withStandIn>[0] = {}) {
  vi.useFakeTimers();
  vi.mocked(captureEvent).mockClear();
  history.replaceState(null, '', `?step=${step}`);
  const standIn = withStandIn({ ...SETTINGS_ANSWERS, 'auth:getSession': null, ...answers });
  const onComplete = vi.fn();
  render(
    <TooltipArea>
      <OnboardingV2Root onComplete={onComplete} />
    </TooltipArea>,
  );
  await pass(0);
  return { ...standIn, onComplete };
}

it('leaves notices off when they cannot be confirmed, and warns before going on without Accessibility', async () => {
  const { sent } = await begin(2, { 'permissions:confirmNotifications': false });
  await press(/^Send you notifications/);
  await press('Continue');
  await press('Grant accessibility');
  expect([sent('notification:test'), sent('platform:openSystemPreferences')]).toEqual([
    [],
    [['accessibility']],
  ]);
  await press('Continue');
  await press('Continue anyway');
  expect(events('onboarding_step_completed')).toEqual([
    {
      step: 2,
      step_name: 'permissions',
      notifications: false,
      accessibility: false,
      skipped_accessibility: true,
    },
  ]);
});

it('raises the window for each newly connected browser, and not for a reconnection', async () => {
  const { sent, push } = await begin(3);
  const connect = (...browsers: string[]) =>
    push('extensions-status-changed', { connected: browsers.map((browser) => ({ browser })) });
  await connect('Chrome', 'Microsoft Edge');
  await connect('Chrome');
  await connect('Chrome', 'Microsoft Edge');
  screen.getByText('2/5 connected, install in remaining browsers');
  screen.getByText('Not supported');
  expect(sent('onboarding:bringForward')).toHaveLength(1);
});

describe('the work context', () => {
  /** A background process that stores nothing until somebody has signed in. */
  function anAccountWith(context: string, isSignedIn = false) {
    const account = { context, isSignedIn };
    const answers = {
      'auth:signUp': () => Object.assign(account, { isSignedIn: true }) && SESSION,
      'taskContext:get': () => ({ context: account.isSignedIn ? account.context : '' }),
      'taskContext:set': (text: string) => ({
        success: account.isSignedIn && Object.assign(account, { context: text }) && true,
      }),
    };
    return { account, answers };
  }

  it.each([
    ['', 'I build looms'],
    ["The user's name is Ada.", "The user's name is Ada.\nI build looms"],
    ['I write about engines', 'I write about engines'],
  ])('waits for an account that holds %j', async (before, after) => {
    const { account, answers } = anAccountWith(before);
    await begin(4, answers);
    type('What do you work on?', '  I build looms ');
    await press('Continue');
    await press('Back');
    expect(field('What do you work on?').value).toBe('I build looms');
    await press('Continue');
    await press('Skip for now');
    await press('Continue with Email');
    type('Email', 'ada@example.com');
    await enter('Password', 'lovelace');
    screen.getByText('Daily recap email');
    expect(account.context).toBe(after);
  });

  it('is offered again at the end when it could not be stored, and never cut for the name', async () => {
    const { account, answers } = anAccountWith("The user's name is Ada.");
    await begin(4, answers);
    type('What do you work on?', 'x'.repeat(2000));
    await press('Continue');
    await press('Skip for now');
    await press('Skip for now');
    account.isSignedIn = true;
    await press('Skip anyway');
    expect(account.context).toBe('x'.repeat(2000));
  });

  it('is shown for editing to whoever is signed in', async () => {
    const { account, answers } = anAccountWith('I write about engines', true);
    await begin(4, answers);
    type('What do you work on?', `${field('What do you work on?').value} and looms`);
    await press('Continue');
    expect(account.context).toBe('I write about engines and looms');
  });
});

describe('the rules', () => {
  const filter = () => screen.getByRole('heading', { name: 'Filter' }).parentElement!.textContent;

  it('steer from a whole site to a category, and from a category to a site', async () => {
    await begin(5);
    await enter('Website', 'https://www.YouTube.com/feed');
    await press('Use category');
    expect(document.activeElement).toBe(screen.getByDisplayValue('gaming videos on YouTube'));
    await press('Add');
    await enter('Category', 'GAMING videos on youtube');
    screen.getByText('Already on your list.');
    await enter('Category', 'chess.com');
    await press('Move to Sites');
    await enter('Website', 'youtube.com');
    expect(screen.queryByText('Use category')).toBeNull();
    expect(filter()).toBe(
      'FilterBlock when I see:•gaming videos on YouTubeBlock these sites:•chess.com•youtube.com3 rules',
    );
  });

  it('hold a label once, and an application only when it is picked', async () => {
    await begin(5);
    await press('Apps');
    fireEvent.focus(field('Application'));
    type('Application', 'ste');
    fireEvent.keyDown(field('Application'), { key: 'Enter' });
    await press('Steam', 'option');
    type('Application', 'Another');
    screen.getByRole('option', { name: 'Add "Another"' });
    await press('Categories');
    await enter('Category', 'tech news');
    await press('Tech news');
    expect(filter()).toBe('FilterBlock when I see:•Tech newsBlock these apps:•Steam2 rules');
    expect(events('onboarding_demo_app_added')).toEqual([{ app_name: 'Steam', from_suggested: true }]);
  });
});

describe('the account', () => {
  it('goes on waiting when the browser is reopened, and gives up when the person leaves', async () => {
    const attempts: ((answer: object) => void)[] = [];
    const { sent } = await begin(6, {
      'auth:signInWithGoogle': () => new Promise((end) => attempts.push(end)),
    });
    await press('Continue with Google');
    await press('Reopen browser');
    await act(async () => attempts[0]({ success: false, code: 'OAUTH_CANCELLED' }));
    screen.getByText('Finish sign-in in your browser');
    await act(async () => attempts[1]({ success: false, code: 'OAUTH_TIMEOUT' }));
    screen.getByText('Sign-in took too long. Try again.');

    await press('Continue with Google');
    await press('Back');
    await act(async () => attempts[2](SESSION));
    await pass(STEP_CHANGE_MS);
    screen.getByText('Block Distractions');
    expect(sent('auth:cancelGoogleSignIn')).toHaveLength(1);
  });

  it('gives a sign-up up when the person goes back before it is answered', async () => {
    const { sent } = await begin(6, { 'auth:signUp': new Promise(() => undefined) });
    await press('Continue with Email');
    type('Email', 'ada@example.com');
    await enter('Password', 'lovelace');
    await act(async () => fireEvent.click(screen.getAllByRole('button', { name: 'Back' })[0]));
    await pass(STEP_CHANGE_MS);
    screen.getByText('Block Distractions');
    expect(sent('auth:cancelGoogleSignIn')).toHaveLength(1);
  });

  it('takes the code of the mail, however long it is, and tells a wrong one', async () => {
    const { sent } = await begin(6, {
      'auth:signUp': { success: true, needsConfirmation: true },
      'auth:verifyEmailOtp': { success: false, error: 'Token has expired' },
    });
    await press('Continue with Email');
    type('Email', 'ada@example.com');
    await enter('Password', 'short');
    screen.getByText('Password must be at least 6 characters');
    await enter('Password', 'lovelace');
    await enter('Code', '12345');
    await enter('Code', '12 3a45 678');
    screen.getByText(/^This code is wrong or too old/);
    await enter('Code', '1234567890123');
    expect(sent('auth:verifyEmailOtp')).toEqual([
      ['ada@example.com', '12345678', 'signup'],
      ['ada@example.com', '1234567890', 'signup'],
    ]);
    expect(events('auth_email_otp_verify_failed')).toHaveLength(2);
  });

  it('says that a new code was sent, once it was', async () => {
    const answers = [{ success: false, error: 'Wait a minute' }, { success: true }];
    await begin(6, {
      'auth:signUp': { success: true, needsConfirmation: true },
      'auth:resendSignupConfirmation': () => answers.shift(),
    });
    await press('Continue with Email');
    type('Email', 'ada@example.com');
    await enter('Password', 'lovelace');
    const told: boolean[] = [];
    for (const _ of [1, 2]) {
      await press(/Resend$/);
      told.push(screen.queryByText(/^We sent a new code/) !== null);
    }
    expect(told).toEqual([false, true]);
  });

  it('goes on for whoever opened the link of a mail without a code', async () => {
    const answers = [{ success: false, error: 'Email not confirmed' }, SESSION];
    const { sent } = await begin(6, {
      'auth:signUp': { success: true, needsConfirmation: true },
      'auth:signIn': () => answers.shift(),
    });
    await press('Continue with Email');
    type('Email', 'ada@example.com');
    await enter('Password', 'lovelace');
    await press('I opened the link');
    screen.getByText(/^Your email is not confirmed yet. Type the code/);
    await press('I opened the link');
    screen.getByText('Daily recap email');
    expect(sent('auth:signIn')).toEqual(Array(2).fill(['ada@example.com', 'lovelace']));
  });

  it('turns to signing in when the address may have an account', async () => {
    const answers = [{ success: false, error: 'Invalid login credentials' }, SESSION];
    const { sent } = await begin(6, {
      'auth:signUp': { success: false, error: 'There may already be an account.', code: 'ACCOUNT_EXISTS' },
      'auth:signIn': () => answers.shift(),
    });
    await press('Continue with Email');
    type('Email', 'ada@example.com');
    await enter('Password', 'lovelace');
    screen.getByText('There may already be an account.');
    await press('Sign In');
    screen.getByText(/Check both, or sign up/);
    await press('Sign In');
    expect(sent('auth:signIn')).toEqual(Array(2).fill(['ada@example.com', 'lovelace']));
  });

  it('can be done without, after a warning', async () => {
    const { sent, onComplete } = await begin(6);
    await press('Friend', 'radio');
    await press('Skip for now');
    await press('Skip anyway');
    await pass(1000);
    expect(sent('settings:update')).toEqual([]);
    expect(onComplete.mock.calls).toMatchObject([[{ attribution: 'Friend', userEmail: '' }]]);
  });

  it('is passed by whoever is signed in, on to the hour of the e-mail', async () => {
    const { sent, onComplete } = await begin(6, { 'auth:getSession': SESSION.session });
    expect(screen.queryByText('Sign in to save your profile')).toBeNull();
    await press('Skip for now');
    type('When should it arrive?', '10:00');
    screen.getByText(/^Sent daily at 10:00 AM/);
    await press('Finish setup');
    await pass(1000);
    expect(sent('settings:update')).toEqual([[{ daily_email_time: '10:00' }]]);
    expect(onComplete.mock.calls).toMatchObject([[{ userEmail: 'ada@example.com' }]]);
  });
});

import { act, fireEvent, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { Route, Routes } from 'react-router-dom';
import { toast } from 'sonner';
import { expect, it, vi } from 'vitest';
import { useProfile } from '../settings/index.ts';
import { drawInApp, pass, withStandIn } from '../testing/testPage.tsx';
import { formatLocalTime } from '../time/index.ts';
import { AppShell } from './AppShell.tsx';
import { HelpModal } from './HelpModal.tsx';
import { sidebarListHeight } from './Sidebar.tsx';
import { BreakBanner, formatCountdown, TrackingPausePill } from './StatusPills.tsx';

it.each([
  [90 * 60_000, '90:00'],
  [61_000, '1:01'],
  [9999, '0:09'],
])('counts %i ms down as %s', (ms, text) => expect(formatCountdown(ms)).toBe(text));

it('gives the team list room for three teams at the most', () => {
  expect([2, 5].map(sidebarListHeight)).toEqual([72, 105]);
});

it('pauses tracking, and follows a pause that ends elsewhere', async () => {
  const until = new Date(2026, 2, 4, 15, 45).getTime();
  const { push, sent } = withStandIn({ 'tracking:pause': { stopped: true, paused_until: until } });
  await drawInApp(<TrackingPausePill />);
  const user = userEvent.setup();
  await user.click(screen.getByRole('button', { name: 'Pause' }));
  await user.click(screen.getByRole('menuitem', { name: 'Rest of today' }));
  expect(sent('tracking:pause')).toEqual([['rest_of_day']]);
  expect((await screen.findByRole('status')).textContent).toContain(`Paused until ${formatLocalTime(until)}`);
  await push('tracking:stateChanged', { stopped: false, paused_until: null });
  screen.getByRole('button', { name: 'Pause' });
});

it('shows a break until it is over', async () => {
  vi.useFakeTimers();
  const { push } = withStandIn({ 'break:getStatus': { isOnBreak: true, remainingTime: 0 } });
  await drawInApp(<BreakBanner />);
  expect(screen.queryByRole('status')).toBeNull();
  await push('break-started', { duration: 2, endTime: Date.now() + 120_000 });
  expect(screen.getByRole('status').textContent).toBe('Break 2:00');
  await pass(59_000);
  expect(screen.getByRole('status').textContent).toBe('Break 1:01');
  await pass(61_000);
  expect(screen.queryByRole('status')).toBeNull();
});

it.each([
  ['help:open', undefined, 'Need a hand?'],
  ['settings:openTab', undefined, 'Settings'],
])('opens on the push %s', async (channel, payload, title) => {
  const { push } = withStandIn();
  await drawInApp(<AppShell />);
  await push(channel, payload);
  await screen.findByRole('heading', { name: title });
});

it('has keys reach Pause before the page', async () => {
  withStandIn();
  await drawInApp(<AppShell />);
  const pause = await screen.findByRole('button', { name: 'Pause' });
  expect(pause.compareDocumentPosition(screen.getByRole('main'))).toBe(Node.DOCUMENT_POSITION_FOLLOWING);
});

it('closes what a person left open when they sign out', async () => {
  const { push } = withStandIn();
  await drawInApp(<AppShell />);
  await push('help:open');
  await screen.findByRole('heading', { name: 'Need a hand?' });
  await push('auth:stateChange', null);
  expect(screen.queryByRole('heading', { name: 'Need a hand?' })).toBeNull();
});

const Page = () => `${useProfile().pending.length} to answer`;

it('lets a page read again for whoever signs in', async () => {
  let user: object | null = null;
  const { push } = withStandIn(
    { 'auth:getCurrentUser': () => user, 'profile:get': () => ({ pending: user ? [{}] : [] }) },
    'signed-out',
  );
  await drawInApp(
    <Routes>
      <Route element={<AppShell />}>
        <Route index element={<Page />} />
      </Route>
    </Routes>,
  );
  await screen.findByText('0 to answer');
  user = { id: 'ada' };
  await push('auth:stateChange', { user });
  await screen.findByText('1 to answer');
});

const send = () => screen.getByRole<HTMLButtonElement>('button', { name: /^(Send|Sent)$/ });
const type = (label: string, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } });

it('sends a bug report with its diagnostics, whoever writes it', async () => {
  const { sent } = withStandIn(
    { 'diagnostics:submitReport': { success: true, report_id: 'R-17' } },
    'signed-out',
  );
  await drawInApp(<HelpModal isOpen onClose={vi.fn()} />);
  screen.getByText('Add an email so we can reply.');
  type('Subject', 's'.repeat(200));
  type('Message', 'm'.repeat(4799));
  expect(send().disabled).toBe(true);
  type('Subject', 'Frozen');
  type('Contact email (optional)', 'ada@example.com');
  await act(async () => fireEvent.click(send()));
  await waitFor(() => screen.getByText('R-17'));
  expect(sent('diagnostics:submitReport')).toMatchObject([
    [{ tester_text: `Frozen\n\n${'m'.repeat(4799)}`, contact: 'ada@example.com', renderer_primed: false }],
  ]);
});

function HelpByButton() {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        Help
      </button>
      <HelpModal isOpen={isOpen} onClose={() => setOpen(false)} />
    </>
  );
}

it('keeps a text until it has arrived, and leaves alone what is written meanwhile', async () => {
  const answers: ((answer: object) => void)[] = [];
  const { sent } = withStandIn({
    'diagnostics:submitReport': () => new Promise((answer) => answers.push(answer)),
  });
  vi.useFakeTimers();
  await drawInApp(<HelpByButton />);
  const openHelp = () => fireEvent.click(screen.getByText('Help'));
  const notices = () => toast.getToasts().map((notice) => 'title' in notice && notice.title);
  const message = () => screen.getByLabelText<HTMLTextAreaElement>('Message').value;
  const closeForLong = async () => {
    fireEvent.click(screen.getByLabelText('Close help'));
    await pass(1000);
  };

  openHelp();
  type('Message', 'The first one');
  fireEvent.click(send());
  await closeForLong();
  await act(async () => answers[0]({ success: false, error: 'The network is down.' }));
  expect(notices()).toEqual(["Your message hasn't arrived."]);
  openHelp();
  expect(message()).toBe('The first one');
  screen.getByText('The network is down.');

  fireEvent.click(send());
  await closeForLong();
  openHelp();
  type('Message', 'The second one');
  await act(async () => answers[1]({ success: true, report_id: 'R-1' }));
  expect([message(), send().textContent, send().disabled]).toEqual(['The second one', 'Send', false]);
  expect(notices()).toEqual(['Your message has arrived.']);
  expect(sent('diagnostics:submitReport')).toHaveLength(2);
  toast.dismiss();
});

it.each([
  ['{}', 'Could not send. Try again.'],
  ['AUTH_SESSION_INVALID', 'Could not send. Try again.'],
  ['fetch failed', 'Could not send. Try again.'],
  ['Write again in an hour.', 'Write again in an hour.'],
])('says in words that a message was answered "%s"', async (error, told) => {
  withStandIn({ 'support:sendHelpMessage': { error } });
  await drawInApp(<HelpModal isOpen onClose={vi.fn()} initialTopic="Feature request" />);
  type('Subject', 'Dark tray');
  type('Message', 'Please');
  await act(async () => fireEvent.click(send()));
  screen.getByText(told);
});

it('takes other messages from people who are signed in', async () => {
  withStandIn({}, 'signed-out');
  await drawInApp(<HelpModal isOpen onClose={vi.fn()} initialTopic="Feature request" />);
  type('Subject', 'Dark tray');
  type('Message', 'Please');
  screen.getByText('Sign in to send a message.');
  expect(send().disabled).toBe(true);
});

it.each([
  { outcome: 'saved', answer: { success: true, path: '/x.json' }, told: 0 },
  { outcome: 'given up', answer: { success: false, canceled: true }, told: 0 },
  { outcome: 'refused', answer: { success: false, error: 'ENOENT' }, told: 1 },
])('says what became of diagnostics that are $outcome', async ({ answer, told }) => {
  withStandIn({ 'diagnostics:exportReport': answer });
  await drawInApp(<HelpModal isOpen onClose={vi.fn()} />);
  await act(async () => fireEvent.click(screen.getByText('Export diagnostics instead')));
  screen.getByText(answer.success ? 'Diagnostics exported' : 'Export diagnostics instead');
  expect(toast.getToasts()).toHaveLength(told);
  toast.dismiss();
});

import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { DESKTOP_DEFAULTS } from '@workmosaic/shared';
import { expect, it } from 'vitest';
import { withStandIn } from '../testing/testPage.tsx';
import { BlockerApp } from './BlockerApp.tsx';
import { readOpening } from './opening.ts';

const fail = () => Promise.reject(new Error('No answer'));
const never = () => new Promise(() => undefined);

async function openBlocker(answers = {}) {
  const standIn = withStandIn(answers);
  const opening = readOpening();
  await standIn.push('blocker-classification', { appName: 'chess', processId: 8 });
  render(<BlockerApp {...(await opening)} />);
  return standIn;
}

it('offers its ways out in the dark when nothing can be read, and no stray key takes one', async () => {
  const { sent } = await openBlocker({
    'settings:get': fail,
    'blocks:getStatus': fail,
    'blocker:killApp': fail,
  });
  const dialog = screen.getByRole('alertdialog', { name: 'Distraction Detected' });
  expect(document.activeElement).toBe(dialog);
  screen.getByText('Chess was flagged as distracting');
  expect(document.documentElement.className).toBe('dark');
  await userEvent.keyboard(' {Enter}');
  expect(sent('blocker:close')).toEqual([]);
  await userEvent.keyboard('{Tab}{Enter}');
  expect([sent('blocker:killApp'), sent('blocker:close')]).toEqual([[[8, 'chess']], [[]]]);
});

it('spends one unblock however often an option is pressed', async () => {
  const { sent } = await openBlocker({ 'blocks:useBlock': never });
  await userEvent.keyboard('{Tab}{Tab}{Enter}{Tab}{Tab}{Enter}{Enter}');
  expect(sent('blocks:useBlock')).toHaveLength(1);
});

it('opens nothing without unblocks or a phrase to type', async () => {
  await openBlocker({
    'settings:get': { ...DESKTOP_DEFAULTS, daily_quota: 3, unlock_phrases: [' '] },
    'blocks:getStatus': { blocks_left: 0, streak: 4 },
  });
  await userEvent.click(screen.getByText('Disable Block'));
  expect(document.body.textContent).toContain('Daily limit reached (3/3 blocks)Streak: 4 days');
  expect(screen.queryByText('2 min')).toBeNull();
});

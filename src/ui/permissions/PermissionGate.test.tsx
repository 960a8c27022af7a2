import { render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, it, vi } from 'vitest';
import { TooltipArea } from '../kit/index.ts';
import { withStandIn } from '../testing/testPage.tsx';
import { PermissionGateProvider, useRequirePermission } from './PermissionGate.tsx';

function Asker({ onAnswer }: { onAnswer: (granted: boolean) => void }) {
  const requirePermission = useRequirePermission();
  return (
    <button type="button" onClick={() => void requirePermission('notifications').then(onAnswer)}>
      Ask
    </button>
  );
}

const press = async (...names: string[]) => {
  const user = userEvent.setup();
  for (const name of names) await user.click(await screen.findByRole('button', { name }));
};

it.each([
  { granted: true, press: ['Ask'], answer: true, confirmed: 0 },
  {
    granted: false,
    press: ['Ask', 'Open System Settings', "I've enabled notifications"],
    answer: true,
    confirmed: 1,
  },
  { granted: false, press: ['Ask', 'Open System Settings', 'Not now'], answer: false, confirmed: 0 },
])('answers $answer after $press', async ({ granted, press: names, answer, confirmed }) => {
  const { sent } = withStandIn({ 'permissions:checkNotifications': granted });
  const onAnswer = vi.fn();
  render(
    <TooltipArea>
      <PermissionGateProvider>
        <Asker onAnswer={onAnswer} />
      </PermissionGateProvider>
    </TooltipArea>,
  );
  await press(...names);
  await waitFor(() => expect(onAnswer.mock.calls).toEqual([[answer]]));
  expect(sent('permissions:confirmNotifications')).toHaveLength(confirmed);
  expect(screen.queryByRole('dialog')).toBeNull();
});

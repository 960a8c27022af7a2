import { act, render, screen } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { readFirstAnswers } from '../firstAnswers.ts';
import { browsingIn, LITTLE_SET_UP } from '../standIn/setupScreens.ts';
import { pass, withStandIn } from '../testing/testPage.tsx';
import { App } from './App.tsx';
import { appRouter } from './router.tsx';

it('hides a set-up toast on Home, and shows it again on the next page', async () => {
  const standIn = withStandIn({
    ...LITTLE_SET_UP,
    ...browsingIn('Firefox'),
    'setupNudges:patchState': (patch: object) =>
      standIn.push('settings-changed', { setup_nudge_state: patch }),
  });
  const firstAnswers = await readFirstAnswers([]);
  vi.useFakeTimers();
  render(<App firstAnswers={firstAnswers} />);
  const seen: [string, boolean][] = [];
  for (const path of ['/blocks', '/', '/blocks']) {
    await act(() => appRouter.navigate(path));
    await pass(4000);
    seen.push([path, screen.queryByText("Workmosaic can't see your Firefox browsing") !== null]);
  }
  expect(seen).toEqual([
    ['/blocks', true],
    ['/', false],
    ['/blocks', true],
  ]);
});

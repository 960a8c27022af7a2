import { act, cleanup, configure, render } from '@testing-library/react';
import type { ReactNode } from 'react';
import { MemoryRouter } from 'react-router-dom';
import { onTestFinished, vi } from 'vitest';
import { TooltipArea } from '../kit/index.ts';
import { createStandIn, type StandInState } from '../standIn/standIn.ts';
import { AppProvider } from '../state/AppProvider.tsx';

// The default of one second is too little on a busy computer.
configure({ asyncUtilTimeout: 15_000 });

/** Gives a test's pages a background process that answers as the test wants. */
export function withStandIn(
  overrides: Parameters<typeof createStandIn>[1] = {},
  state: StandInState = 'empty',
) {
  const standIn = createStandIn(state, overrides);
  vi.stubGlobal('desktopAPI', standIn.api);
  onTestFinished(async () => {
    cleanup();
    vi.useRealTimers();
    // A closed dialog hands the focus on in a timer, which must not find the document gone.
    await act(() => new Promise((resolve) => setTimeout(resolve)));
    vi.unstubAllGlobals();
    localStorage.clear();
  });
  return {
    ...standIn,
    push: (channel: string, payload?: unknown) => act(async () => standIn.push(channel, payload)),
    /** The arguments of each request on a channel. */
    sent: (channel: string) => standIn.calls.filter(([name]) => name === channel).map(([, ...args]) => args),
  };
}

/** Draws a part of a page in the state and frame that every page has, and waits for its first answers. */
export async function drawInApp(element: ReactNode) {
  const drawn = render(
    <TooltipArea>
      <AppProvider>
        <MemoryRouter>{element}</MemoryRouter>
      </AppProvider>
    </TooltipArea>,
  );
  await act(async () => undefined);
  return drawn;
}

/** Lets faked time pass, and whatever it sets going. */
export const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

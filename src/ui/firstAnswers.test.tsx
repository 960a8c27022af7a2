import { act, render, renderHook, screen } from '@testing-library/react';
import type { ReactNode } from 'react';
import { expect, it } from 'vitest';
import { readFirstAnswers } from './firstAnswers.ts';
import { App } from './frame/App.tsx';
import { AppProvider, useApp } from './state/index.ts';
import { withStandIn } from './testing/testPage.tsx';

const ASKED = ['auth:getCurrentUser', 'settings:get', 'stats:getSnapshot'];

/** What the pages know when they are drawn for the first time. */
async function firstDrawing(firstAnswers: Awaited<ReturnType<typeof readFirstAnswers>>) {
  const drawn: ReturnType<typeof useApp>[] = [];
  const wrapper = ({ children }: { children: ReactNode }) => (
    <AppProvider firstAnswers={firstAnswers}>{children}</AppProvider>
  );
  await act(async () => void renderHook(() => drawn.push(useApp()), { wrapper }));
  const [{ auth, settings, taskEvents }] = drawn;
  return [auth.user?.id, settings.isLoading || settings.settings.theme, taskEvents.tasks.length > 0];
}

it('draws the page complete at once, and asks for nothing twice', async () => {
  const { sent } = withStandIn({}, 'full');
  expect(await firstDrawing(await readFirstAnswers(['2026-03-11']))).toEqual(['sample-user', 'dark', true]);
  expect(ASKED.map((channel) => sent(channel).length)).toEqual([1, 1, 1]);
});

it('asks again for what a push has overtaken before the page could hear it', async () => {
  const { push, sent } = withStandIn({}, 'full');
  const firstAnswers = await readFirstAnswers(['2026-03-11']);
  await push('auth:stateChange', { user: { id: 'sample-user' } });
  await push('settings-changed', { theme: 'light' });
  await push('stats:event', { kind: 'cleared' });
  expect(await firstDrawing(firstAnswers)).toEqual([undefined, 'light', false]);
  expect(ASKED.map((channel) => sent(channel).length)).toEqual([2, 2, 2]);
});

it('opens the settings that were called for before the pages could hear it', async () => {
  const { push } = withStandIn({}, 'full');
  const firstAnswers = await readFirstAnswers(['2026-03-11']);
  await push('settings:openTab', { tab: 'general' });
  await act(async () => void render(<App firstAnswers={firstAnswers} />));
  await screen.findByRole('heading', { name: 'Settings', hidden: true });
});

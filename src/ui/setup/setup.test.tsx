import { act, cleanup, fireEvent, screen } from '@testing-library/react';
import { DESKTOP_DEFAULTS, type Settings } from '@workmosaic/shared';
import type { ReactNode } from 'react';
import { describe, expect, it, vi } from 'vitest';
import { Dialog } from '../kit/index.ts';
import { browsingIn, LITTLE_SET_UP } from '../standIn/setupScreens.ts';
import { drawInApp, pass, withStandIn } from '../testing/testPage.tsx';
import {
  AccessibilityToast,
  SETUP_TOASTS_DISMISSED,
  SetupCard,
  SetupToasts,
  SetupWindowPrompt,
} from './index.ts';

const never = () => new Promise(() => {});
const press = (name: string) => act(async () => fireEvent.click(screen.getByRole('button', { name })));
const shows = (text: string | RegExp) => screen.queryByText(text) !== null;
const pendingRows = () =>
  screen
    .queryAllByRole('button', { name: /^Hide ./ })
    .map((button) => button.getAttribute('aria-label')!.slice(5));
const firefoxConnects = { connected: [{ browser: 'Firefox' }] };

/** With a background process that keeps the settings. */
async function draw(element: ReactNode, answers: object = {}) {
  vi.useFakeTimers();
  const settings: Settings = {
    ...DESKTOP_DEFAULTS,
    daily_email_enabled: false,
    setup_nudge_state: { setup_card_collapsed: false },
  };
  const standIn = withStandIn({
    ...LITTLE_SET_UP,
    'settings:get': () => ({ ...settings }),
    'settings:update': (changes: object) => Object.assign(settings, changes),
    'setupNudges:patchState'(patch: object) {
      settings.setup_nudge_state = { ...settings.setup_nudge_state, ...patch };
      for (const listener of listeners) listener({ setup_nudge_state: settings.setup_nudge_state });
    },
    ...answers,
  });
  const listeners: ((changes: object) => void)[] = [];
  standIn.api.onSettingsChanged = (listener) => {
    listeners.push(listener);
    return () => undefined;
  };
  const load = async () => {
    cleanup();
    SETUP_TOASTS_DISMISSED.clear();
    await drawInApp(element);
    await pass(0);
  };
  await load();
  return { ...standIn, reload: load };
}

describe('the card', () => {
  it('lists what is left, keeps a hidden row hidden, and goes with the last', async () => {
    const { push, reload } = await draw(<SetupCard />, browsingIn('Firefox'));
    expect(pendingRows()).toEqual([
      'Firefox extension',
      'Work context',
      'Daily recap email',
      'Connect your AI',
    ]);
    await press('Hide');
    expect([pendingRows(), shows('2 of 6')]).toEqual([[], true]);
    await press('Show');
    await press('Hide Work context');
    await press('Hide Connect your AI');
    await reload();
    expect([pendingRows(), shows('2 of 4')]).toEqual([['Firefox extension', 'Daily recap email'], true]);
    await press('Turn on');
    expect(shows('3 of 4')).toBe(true);
    await push('extensions-status-changed', firefoxConnects);
    expect(shows('Finish your setup')).toBe(false);
  });

  it.each([
    ['settings:get', []],
    ['extensions:getConnected', ['Work context', 'Daily recap email', 'Connect your AI']],
    ['setupNudges:getState', ['Daily recap email']],
    ['taskContext:get', ['Firefox extension', 'Daily recap email', 'Connect your AI']],
  ])('shows nothing that depends on %s before its answer', async (channel, rows) => {
    await draw(<SetupCard />, { ...browsingIn('Firefox'), [channel]: never });
    expect(pendingRows()).toEqual(rows);
  });

  it('saves the work context as it is typed, in a dialog that outlasts its row', async () => {
    let context = '';
    await draw(<SetupCard />, {
      'taskContext:get': () => ({ context }),
      'taskContext:set'(text: string) {
        if (text === 'Fails') return { success: false };
        context = text;
        return { success: true };
      },
    });
    await press('Add context');
    const type = async (value: string) => {
      fireEvent.change(screen.getByRole('textbox'), { target: { value } });
      await pass(800);
    };
    await type('Fails');
    expect(shows("Couldn't save. Keep a copy of your text.")).toBe(true);
    await type(' I build bridges ');
    await press('Done');
    expect([context, pendingRows()]).toEqual(['I build bridges', ['Daily recap email', 'Connect your AI']]);
  });
});

describe('the toasts', () => {
  const toasts = (
    <>
      <AccessibilityToast />
      <SetupToasts />
    </>
  );
  const shown = () =>
    screen.queryAllByRole('complementary', { hidden: true }).map((toast) => toast.getAttribute('aria-label'));
  const about = (browser: string) => [`Workmosaic can't see your ${browser} browsing`];

  it('come one at a time, a browser once a day and the e-mail once', async () => {
    const { reload, sent } = await draw(toasts, browsingIn('Firefox', 'Brave Browser'));
    expect(shown()).toEqual([]);
    await pass(3000);
    expect(shown()).toEqual(about('Firefox'));
    await press('Install');
    expect([shown(), sent('extensions:openInstall').length]).toEqual([about('Brave Browser'), 1]);
    await press('Dismiss');
    expect(shown()).toEqual(['Get your day in your inbox']);
    await reload();
    await pass(3000);
    expect(shown()).toEqual([]);
    vi.setSystemTime(Date.now() + 26 * 3_600_000);
    await reload();
    await pass(3000);
    expect(shown()).toEqual(about('Firefox'));
  });

  it('go when the extension connects', async () => {
    const { push } = await draw(toasts, { ...browsingIn('Firefox'), 'settings:get': DESKTOP_DEFAULTS });
    await pass(3000);
    await push('extensions-status-changed', firefoxConnects);
    expect(shown()).toEqual([]);
  });

  it('offer no e-mail to somebody who has signed out', async () => {
    const { push } = await draw(toasts);
    await pass(3000);
    expect(shown()).toEqual(['Get your day in your inbox']);
    await push('auth:stateChange', null);
    expect(shown()).toEqual([]);
  });

  it('wait while they are suspended, a dialog is open, or Accessibility is missing', async () => {
    await draw(<SetupToasts suspended />);
    await pass(3000);
    expect(shown()).toEqual([]);
    await draw(toasts, { 'platform:checkAccessibilityPermission': false });
    await pass(3000);
    await pass(0);
    expect(shown()).toEqual(['Window titles are missing']);
    const { unmount } = await drawInApp(
      <Dialog open title="Settings" onClose={vi.fn()}>
        …
      </Dialog>,
    );
    expect(shown()).toEqual([]);
    unmount();
    await press('Dismiss');
    expect(shown()).toEqual([]);
  });

  it.each([
    [true, {}],
    [false, { 'settings:update': () => Promise.reject(new Error('The disk is full')) }],
    [false, { 'settings:update': null }],
  ])('say "Turned on" only when it is: %s', async (isOn, answers) => {
    await draw(toasts, answers);
    await pass(3000);
    await press('Turn on');
    expect([shows('Turned on'), shows('Turn on')]).toEqual([isOn, !isOn]);
    await pass(2500);
    expect(shown()).toHaveLength(isOn ? 0 : 1);
  });
});

it.each([
  [{ kind: 'accessibility' }, 'Open Settings', ['platform:openSystemPreferences', 'setup:actionTaken']],
  [{ kind: 'accessibility' }, 'Not now', ['setup:dismiss']],
  [{ kind: 'browser', browser: 'Firefox' }, 'Install', ['extensions:openInstall', 'setup:actionTaken']],
  [{ kind: 'browser', browser: 'Safari' }, 'Show me how', ['setup:openExtensions']],
])('the prompt about %j answers "%s" and closes', async (item, button, requests) => {
  const onOpenChange = vi.fn();
  const { calls, push } = await draw(<SetupWindowPrompt onOpenChange={onOpenChange} />);
  await push('setup-items', { items: [item, { kind: 'browser', browser: 'Dia' }] });
  calls.length = 0;
  await press(button);
  expect(calls.map(([channel]) => channel)).toEqual(requests);
  expect(onOpenChange.mock.calls).toEqual([[false], [true], [false]]);
});

/**
 * Whatever happens while a page is open, it then shows the same as that page opened anew, but for what the person
 * chose there. Each test opens a page and lets one thing after another happen. After each, the page is compared with a
 * new one, to which the next thing happens.
 *
 * - Another page is a line in `PAGES`: its route, and what the person pressed there, which is pressed on the new page
 *   too. Name what is chosen by itself: "Previous" leads elsewhere on another day.
 * - Another event is a line in `EVENTS`, in the order in which they happen. `answer` changes what the background process
 *   answers, `push` tells the pages of it as the real one does, `pass` lets time go by. Events last whole minutes, as the
 *   pages look at the clock once a minute.
 */
import { act, cleanup, fireEvent, render } from '@testing-library/react';
import { DESKTOP_DEFAULTS } from '@workmosaic/shared';
import { expect, it, vi } from 'vitest';
import { readFirstAnswers } from '../firstAnswers.ts';
import { teamAnswers } from '../standIn/index.ts';
import { SETTINGS_ANSWERS } from '../standIn/settingsScreens.ts';
import { pass, withStandIn } from '../testing/testPage.tsx';
import { visibleDayKeys } from '../timeline/index.ts';
import { App } from './App.tsx';
import { appRouter } from './router.tsx';

type Background = ReturnType<typeof withStandIn>;

interface Page {
  route: string;
  /** The names of buttons and tabs, or selectors. */
  press?: readonly string[];
  localStorage?: Readonly<Record<string, string>>;
}

const PAGES: Record<string, Page> = {
  Home: { route: '/' },
  'the Timeline of a day': { route: '/calendar', localStorage: { timeline_view: 'day' } },
  'the Timeline of a week': { route: '/calendar' },
  'a past day': { route: '/calendar', press: ['Day', 'Jump to a day', '[data-day="2029-12-30"]'] },
  'the days to jump to': { route: '/calendar', press: ['Jump to a day'] },
  "a week's finished work": { route: '/calendar', press: ['Tasks'] },
  'the blocking lists': { route: '/blocks' },
  'the blocking statistics': { route: '/blocks', press: ['Statistics'] },
  'the team': { route: '/team' },
  "a member's week": { route: '/team', press: ['[aria-label=Members] button'] },
  "a member's past day": {
    route: '/team',
    press: ['[aria-label=Members] button', 'Day', 'Jump to a day', '[data-day="2029-12-30"]'],
  },
  'the settings of teams': { route: '/', press: ['[title=Settings]', 'Team'] },
};

interface Happening {
  /** The one route that can show it; every page is looked at if absent. */
  on?: string;
  /** The pages begin anew with it: what the last person had pressed is gone. */
  forAnother?: true;
  happens: (background: Background) => Promise<unknown>;
}

/** On a Monday, after which another day, week, month and year begins. */
const OPENED_AT = '2029-12-31T23:59:30';

const EVENTS: Record<string, Happening> = {
  midnight: { happens: () => pass(60_000) },
  "yesterday's finished work is listed": {
    on: '/calendar',
    async happens({ answer, push }) {
      const day = { entries: [{ thread_label: 'Plan', title: 'Sent the plan', evidence: [] }], pending: [] };
      answer({ 'done:getDayEntries': day, 'done:getRangeEntries': day });
      await push('done:changed');
    },
  },
  'a task is renamed elsewhere': {
    on: '/calendar',
    async happens({ api, answer, push }) {
      const snapshot = await api.stats.getSnapshot();
      const [last, ...earlier] = snapshot.taskEvents ?? [];
      const row = { ...last, title: 'Northwind' };
      answer({ 'stats:getSnapshot': { ...snapshot, taskEvents: [row, ...earlier] } });
      await push('stats:event', { kind: 'task_inserted', row });
      await pass(1000);
    },
  },
  'another computer changes the settings': {
    on: '/blocks',
    async happens({ answer, push }) {
      const changes = { static_block_list: ['Chess'], blocker_mode: 'friendly', lifetime_blocked_count: 7 };
      answer({ 'settings:get': { ...DESKTOP_DEFAULTS, ...changes } });
      await push('settings-changed', changes);
    },
  },
  'a week asleep': {
    async happens() {
      vi.setSystemTime(new Date(2030, 0, 8, 8));
      fireEvent(document, new Event('visibilitychange'));
      fireEvent.focus(window);
      await pass(1000);
    },
  },
  'a team grows while its page is only looked at': {
    on: '/team',
    async happens({ answer }) {
      // Not at a full minute, or both pages would tell other minutes since the last push.
      await pass(30_000);
      answer(teamAnswers('owner', 'full'));
      await pass(270_000);
    },
  },
  'somebody else signs in': {
    forAnother: true,
    async happens({ answer, push }) {
      const user = { id: 'grace', email: 'grace@example.com', user_metadata: {} };
      const nothing = { taskEvents: [], blockEvents: [], unblockDays: [], error: null };
      answer({
        ...teamAnswers('nobody', 'empty'),
        'auth:getCurrentUser': user,
        'stats:getSnapshot': { ...nothing, isPrimed: true, userId: user.id },
        'stats:fetchRange': nothing,
        'spans:getForDay': { spans: [], activeSeconds: 0 },
        'profile:get': { entries: [], pending: [], canUndo: false },
      });
      await push('auth:stateChange', { user, access_token: '' });
      await settle();
    },
  },
};

/** Opens a page as the program does, and waits until it is complete. */
async function open(background: Background, { route, press = [], localStorage: stored }: Page) {
  // What the pages remember of earlier answers belongs to the bridge.
  vi.stubGlobal('desktopAPI', { ...background.api });
  Object.assign(localStorage, stored);
  await act(() => appRouter.navigate(route));
  const reading = readFirstAnswers(visibleDayKeys('day', new Date()));
  await pass(0);
  render(<App firstAnswers={await reading} />);
  await settle();
  for (const name of press) {
    const found = /^[.[]/.test(name)
      ? document.querySelector(name)
      : [...document.querySelectorAll('button, [role=tab]')].find((button) => nameOf(button) === name);
    if (!found) throw new Error(`Nothing is called ${name}`);
    // Tabs listen for the one, everything else for the other.
    fireEvent.mouseDown(found);
    fireEvent.click(found);
    await settle();
  }
}

const nameOf = (button: Element) => button.getAttribute('aria-label') ?? button.textContent;

async function settle() {
  await vi.dynamicImportSettled();
  await pass(1000);
}

/** Are counted up with every element that was ever drawn. */
const IDS = /^(id|for|name|aria-(controls|labelledby|describedby))$/;

/** What is seen and read aloud: an element or a text on each line, in their order, with their looks and places. */
function shown(node: Node = document.body, margin = ''): string {
  if (node instanceof Text) return `${margin}${node.data}\n`;
  if (!(node instanceof Element) || node instanceof SVGElement) return '';
  // It moves on by itself, a minute late at most.
  if (node.matches('.time-now')) return `${margin}now\n`;
  const attributes = [...node.attributes]
    .filter(({ name }) => !IDS.test(name))
    .map(({ name, value }) => `${name}=${value}`)
    .sort();
  const value = node.matches('input, textarea') ? [(node as HTMLInputElement).value] : [];
  const inner = [...node.childNodes].map((child) => shown(child, `${margin}  `));
  return `${margin}${[node.localName, ...attributes, ...value].join(' ')}\n${inner.join('')}`;
}

it.each(Object.entries(PAGES))('shows %s as if it were opened anew, whatever happens', async (_, page) => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  vi.useFakeTimers({ now: new Date(OPENED_AT) });
  const background = withStandIn(
    {
      ...SETTINGS_ANSWERS,
      'platform:checkAccessibilityPermission': true,
      ...teamAnswers('owner', 'ordinary'),
    },
    'ordinary',
  );
  await open(background, page);
  for (const [event, { on, happens, forAnother }] of Object.entries(EVENTS)) {
    if (on && on !== page.route) continue;
    await happens(background);
    const seen = shown();
    cleanup();
    await open(background, forAnother ? { route: page.route } : page);
    expect.soft(seen, `after "${event}"`).toBe(shown());
  }
});

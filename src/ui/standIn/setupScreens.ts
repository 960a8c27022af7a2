import { ONE_DAY_MS } from '@workmosaic/shared';
import type { SetupSignals } from '../../bridge/channels/support.ts';
import type { Screen } from './screens.ts';

const signals: SetupSignals = {
  browserGaps: [],
  browserGapToastMinSec: 600,
  timelineDataDays: 3,
  workContextMinDataDays: 3,
  onboardingCompletedAt: ONE_DAY_MS,
  ocrBlindSpot: null,
};

/** The answers for a person who has used the program for some days and has set up little. */
export const LITTLE_SET_UP = {
  'platform:checkAccessibilityPermission': true,
  'agent:getStatus': 'enabled',
  'setupNudges:getState': signals,
  'extensions:getConnected': [],
  'extensions:getCached': [{ id: 1, name: 'Firefox', install_link: 'https://store.example/firefox' }],
  'taskContext:get': { context: '' },
  'mcp:getStatus': { success: true, claudeDesktopInstalled: true, connected: 'no' },
};

export const browsingIn = (...browsers: string[]) => ({
  'setupNudges:getState': { ...signals, browserGaps: browsers.map((browser) => ({ browser, gapSec: 1500 })) },
});

const NOTHING_SET_UP = {
  'platform:checkAccessibilityPermission': false,
  'setupNudges:getState': {
    ...browsingIn('Firefox', 'Safari')['setupNudges:getState'],
    ocrBlindSpot: {
      avgMinutesPerDay: 55,
      weeklyHours: 6.4,
      topApps: ['Figma', 'Keynote'],
      minMinutesPerDay: 15,
    },
  },
};

/** Pressed only to wait until the toast shows. */
const TOAST = '[aria-label] > div > [role=status]';

const home = (name: string, answers: object, press?: string[]): Screen => ({
  name,
  route: '#/',
  press,
  localStorage: {
    stand_in_answers: JSON.stringify({ ...LITTLE_SET_UP, ...answers }),
    stand_in_settings: JSON.stringify({
      daily_email_enabled: false,
      setup_nudge_state: { setup_card_collapsed: false },
    }),
  },
});

export const SETUP_SCREENS: readonly Screen[] = [
  home('setup-card', {}),
  home('setup-card-full', NOTHING_SET_UP),
  // Home shows the card alone.
  { ...home('setup-browser-toast', browsingIn('Firefox'), [TOAST]), route: '#/calendar' },
  home('setup-work-context', {}, ['Add context']),
  home('setup-prompt', {
    'setup:getItems': { items: [{ kind: 'browser', browser: 'Firefox', gapSec: 900 }] },
  }),
];

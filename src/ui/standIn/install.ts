import { DESKTOP_DEFAULTS } from '@workmosaic/shared';
import { blockingAnswers, sampleVerdict } from './sampleBlocking.ts';
import { type TeamStanding, teamAnswers } from './sampleTeams.ts';
import { createStandIn, type StandInState } from './standIn.ts';

/** Runs before the page's own scripts; the page then finds its bridge as it does in the program. */
const query = new URLSearchParams(location.search);
const state = (query.get('state') ?? 'ordinary') as StandInState;
const theme = query.get('theme') === 'light' ? 'light' : 'dark';
const answers = JSON.parse(localStorage.getItem('stand_in_answers') ?? '{}');
const isBlocker = query.get('blocker') === 'true';
const standIn = createStandIn(state, {
  'settings:get': {
    ...DESKTOP_DEFAULTS,
    theme,
    ...JSON.parse(localStorage.getItem('stand_in_settings') ?? '{}'),
  },
  ...((isBlocker || location.hash === '#/blocks') && blockingAnswers(state, theme)),
  ...(state === 'broken' &&
    localStorage.getItem('stand_in_breaks_settings') && { 'settings:get': failSettings }),
  ...teamAnswers(localStorage.getItem('stand_in_team') as TeamStanding | null, state),
  ...answers,
});
if (isBlocker) addEventListener('load', () => standIn.push('blocker-classification', sampleVerdict(state)));
Object.assign(window, { desktopAPI: standIn.api, standIn });

/** Fails to read the settings. The page learns its theme from a push. */
async function failSettings(): Promise<never> {
  queueMicrotask(() => standIn.push('settings-changed', { theme, lockdown_enabled: false }));
  throw new Error('The settings could not be read');
}

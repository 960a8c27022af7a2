import { createStandIn, type StandInState } from './standIn.ts';

/** Runs before the page's own scripts; the page then finds its bridge as it does in the program. */
const state = new URLSearchParams(location.search).get('state') ?? 'ordinary';
const standIn = createStandIn(state as StandInState);
Object.assign(window, { desktopAPI: standIn.api, standIn });

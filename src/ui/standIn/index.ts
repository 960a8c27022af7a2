/** Plays the background process for pages that are drawn without one: in pictures, benchmarks and tests. */
export { createStandIn, type StandInState } from './standIn.ts';

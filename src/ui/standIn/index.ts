/** Plays the background process for pages that are drawn without one: in pictures, benchmarks and tests. */

export { type TeamStanding, teamAnswers } from './sampleTeams.ts';
export type { StandInState } from './standIn.ts';

/**
 * Git pushes as outcomes: finds the person's repositories, keeps each push that carries commits made on this
 * machine, and measures the coding time before it. Nothing happens without `read_git_history`; code that
 * reads the store's file must check that setting too.
 */

export { indexLedger, OutcomeCapture } from './outcomeCapture.ts';
export {
  hydrate as hydrateOutcome,
  OUTCOME_STORE_FILE,
  type OutcomeRecord,
  type OutcomeRow,
} from './outcomeRecord.ts';
export { OutcomeStore } from './outcomeStore.ts';
export { discoverGitDirs } from './repoDiscovery.ts';

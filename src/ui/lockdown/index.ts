/** The phrase that a person in Lockdown types before anything that weakens their own blocking. */
export { LockdownChallengeDialog } from './LockdownChallengeDialog.tsx';
export { matchesPhrase, pickRandom, usablePhrases } from './phrases.ts';
export { type GuardAction, useLockdownGuard } from './useLockdownGuard.ts';

/**
 * Judges the application that takes the focus: by the person's lists, by what was judged before, or by asking the
 * backend. It only hands verdicts on; what follows from one is the business of `blocker`.
 */
export { registerClassifierHandlers } from './classifierHandlers.ts';
export { DistractionClassifier, isPassingSurface } from './distractionClassifier.ts';

/**
 * What is learned of the person's work: the weekly pass that turns their timeline into questions, the rules for what
 * fits, and their answers. Nothing enters the profile without their Yes. It is kept, and rendered, by `stats`.
 */

export { registerProfileHandlers } from './profileHandlers.ts';
export { ProfileRunner } from './profileRunner.ts';

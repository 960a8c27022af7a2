/**
 * The text of chat, notes and AI applications, read from their windows with the person's consent. The rules of each
 * application are in `apps/`, the two extractors choose among them, and `AppTextBinder` decides when to read.
 */

export { AppTextBinder } from './appTextBinder.ts';
export { createAppTextReader, withTimeout, writersOf } from './appTextReader.ts';
export { createAppVersionResolver } from './appVersion.ts';
export { SenderDrift } from './senderDrift.ts';

import { judgeCoding } from '../codingJudgement.ts';
import { hasExtractedAppText } from '../surfaceEvidence.ts';
import type { Engine } from './engine.ts';
import { spanMinDurationSec } from './finalize.ts';
import { isPresenceInDoubt, nativeMediaPresence } from './openSpan.ts';

/** Saves the open span from a sudden end of the process, as the ledger would take it now. */
export function keepOpenSpan(engine: Engine): void {
  const span = engine.activeSpan;
  if (!span || span.active_seconds < spanMinDurationSec(span)) return;
  // While it isn't sure that the person is still there, the copy from before stands. An application that plays audio
  // shows that they are.
  if (isPresenceInDoubt(engine) && !nativeMediaPresence(engine)) return;
  const coding = judgeCoding(span, hasExtractedAppText);
  engine.openVisit.keep(coding === undefined ? span : { ...span, coding });
}

import { currentCallKey } from './callMembership.ts';
import { type Engine, log, logFailure } from './engine.ts';
import { finalizeOpenSpan } from './finalize.ts';
import { closeOutgoingSpan, isPresenceInDoubt } from './openSpan.ts';

/** Samples the microphone's holders; where a call begins, ends or becomes another one, the open span ends. */
export function pollCall(engine: Engine): void {
  try {
    engine.callPresence?.poll(engine.now());
  } catch (error) {
    logFailure(engine, 'call_poll_error')(error);
  }
  const span = engine.activeSpan;
  const from = span?.call_key ?? null;
  const to = currentCallKey(engine);
  if (!span || from === to) return;
  // Whoever touches nothing in a call is listening, until it is over.
  if (to === null && isPresenceInDoubt(engine)) return;
  log(engine, 'call_span_split', { surface_identity: span.surface_identity, from, to });
  if (to === null) closeOutgoingSpan(engine);
  else void finalizeOpenSpan(engine);
}

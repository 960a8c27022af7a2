import { isCallHostSpan } from '../../sensing/index.ts';
import { type Engine, log } from './engine.ts';
import type { Span } from './span.ts';

/** The key of the call that is going on, or null. */
export function currentCallKey(engine: Engine): string | null {
  return engine.callPresence?.current()?.key ?? null;
}

/** Marks a newborn span as part of the call it opened in. */
export function stampCall(engine: Engine, span: Span): void {
  const key = currentCallKey(engine);
  if (key !== null) span.call_key = key;
}

/** What the person types elsewhere during a meeting is their own work, not the meeting's. */
export function leaveCallIfTyped(engine: Engine, span: Span, typed: (span: Span) => boolean): void {
  const key = span.call_key;
  if (!key || isCallHostSpan(span, key) || !typed(span)) return;
  log(engine, 'call_typed_left', { surface_identity: span.surface_identity, key });
  delete span.call_key;
}

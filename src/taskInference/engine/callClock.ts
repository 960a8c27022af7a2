import { isCallHostSpan, isSameApp } from '../../sensing/index.ts';
import { lastingTitle } from '../lastingTitle.ts';
import { CALL_POLL_MS, currentCallKey, forgetCall, namedAt, type ShownWindow } from './calls.ts';
import { type Engine, log, logFailure } from './engine.ts';
import { finalizeOpenSpan, spanMinDurationSec } from './finalize.ts';
import { closeOutgoingSpan } from './openSpan.ts';
import { routeFinalizedSpan } from './routing.ts';
import type { Span } from './span.ts';

/** Samples the microphone's holders; where a call begins, ends or becomes another one, the open span ends. */
export function pollCall(engine: Engine): void {
  const unproven = engine.callPresence?.current() ? null : currentCallKey(engine);
  try {
    engine.callPresence?.poll(engine.now(), windowInFront(engine));
  } catch (error) {
    logFailure(engine, 'call_poll_error')(error);
  }
  const to = currentCallKey(engine);
  if (unproven !== null && unproven !== to) {
    for (const span of forgetCall(engine, unproven)) routeFinalizedSpan(engine, span);
  }
  const span = engine.activeSpan;
  const from = span?.call_key ?? null;
  if (!span || (from === to && !isToBeNamed(engine, span))) return;
  const isBeginning = from === null && to !== null;
  log(engine, 'call_span_split', { surface_identity: span.surface_identity, from, to });
  if (isBeginning && span.active_seconds < spanMinDurationSec(span)) {
    // What has just come to the front came there for the call.
    span.call_key = to;
    return;
  }
  // Whoever touches nothing in a call's own window is listening, until it is over.
  if (isBeginning || isCallHostSpan(span, to)) void finalizeOpenSpan(engine);
  else closeOutgoingSpan(engine);
}

function windowInFront({ currentEntries, nativeActiveTracker }: Engine): ShownWindow | null {
  const entry = currentEntries.get(nativeActiveTracker.focusedNativeEntry ?? '');
  if (!entry) return null;
  const name = lastingTitle(entry.native_title);
  return { app: entry.app, name: isSameApp(name, entry.app) ? null : name || null };
}

/** A call that goes on gets its name now, and what is open belongs to what it is named from. */
function isToBeNamed({ callPresence, now }: Engine, span: Span): boolean {
  const call = callPresence?.current();
  return call != null && span.first_opened_at < namedAt(call) - CALL_POLL_MS && now() >= namedAt(call);
}

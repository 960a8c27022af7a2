import { CALL_POLL_MS, isCallHostSpan } from '../../sensing/index.ts';
import { currentCallKey, namedAt } from './callMembership.ts';
import { type Engine, log, logFailure } from './engine.ts';
import { finalizeOpenSpan, spanMinDurationSec } from './finalize.ts';
import { contentOf } from './nativeIdentity.ts';
import { closeOutgoingSpan } from './openSpan.ts';
import { routeFinalizedSpan } from './routing.ts';
import type { Span } from './span.ts';

/** Samples the microphone's holders; where a call begins, ends or becomes another one, the open span ends. */
export function pollCall(engine: Engine): void {
  const unproven = engine.callPresence?.current() ? null : currentCallKey(engine);
  try {
    engine.callPresence?.poll(engine.now());
  } catch (error) {
    logFailure(engine, 'call_poll_error')(error);
  }
  const to = currentCallKey(engine);
  if (unproven !== null && unproven !== to) forgetCall(engine, unproven);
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
  if (isCallHostSpan(span, from ?? to)) takeBackTitle(engine, span);
  // Whoever touches nothing in a call's own window is listening, until it is over.
  if (isBeginning || isCallHostSpan(span, to)) void finalizeOpenSpan(engine);
  else closeOutgoingSpan(engine);
}

/** A call that goes on gets its name now, and what is open belongs to what it is named from. */
function isToBeNamed({ callPresence, now }: Engine, span: Span): boolean {
  const call = callPresence?.current();
  return call != null && span.first_opened_at < namedAt(call) - CALL_POLL_MS && now() >= namedAt(call);
}

/** The microphone was only taken for a moment, as for a spoken message. */
function forgetCall(engine: Engine, key: string): void {
  const { activeSpan, shortVisits, doubtfulVisits, unclusteredSpans } = engine;
  const misled = unclusteredSpans.filter(({ call_key }) => call_key === key);
  engine.unclusteredSpans = unclusteredSpans.filter(({ call_key }) => call_key !== key);
  for (const span of [activeSpan, ...shortVisits, ...doubtfulVisits, ...misled]) {
    if (span?.call_key === key) delete span.call_key;
  }
  for (const span of misled) routeFinalizedSpan(engine, span);
}

/**
 * A meeting is joined from a chat, and shows its name before the microphone is taken; afterwards the window shows a chat
 * again. Each keeps the title that was there for longest.
 */
function takeBackTitle({ shownInWindow }: Engine, span: Span): void {
  if (shownInWindow?.spanId !== span.span_id) return;
  const [longest] = [...shownInWindow.byTitle.values()].sort((a, b) => b.sec - a.sec);
  Object.assign(span, longest.content);
}

export function noteShown(engine: Engine, span: Span, sec: number): void {
  if (engine.shownInWindow?.spanId !== span.span_id) {
    engine.shownInWindow = { spanId: span.span_id, byTitle: new Map() };
  }
  const { byTitle } = engine.shownInWindow!;
  const before = byTitle.get(span.surface_title)?.sec ?? 0;
  byTitle.set(span.surface_title, { content: contentOf(span), sec: before + sec });
}

import { listOf, ONE_MINUTE_MS } from '@workmosaic/shared';
import { type CallInterval, isCallHostSpan } from '../../sensing/index.ts';
import type { InferredTask } from '../inferTaskClient.ts';
import { type Engine, log } from './engine.ts';
import type { Span } from './span.ts';

/** The key of the call that is going on, or null. From the moment the microphone is taken, it seems to be one. */
export function currentCallKey(engine: Engine): string | null {
  return engine.callPresence?.likely()?.key ?? null;
}

/** As the ledger takes it, which can't take anything back: until a call has lasted for a while, it may be none. */
export function withProvenCall(engine: Engine, span: Span): Span {
  const isProven = engine.callPresence?.current() != null || span.call_key !== currentCallKey(engine);
  return isProven ? span : { ...span, call_key: undefined };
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

/** A call that goes on for longer gets its name from what has happened in it by then. */
const NAMED_AFTER_MS = 30 * ONE_MINUTE_MS;

export const namedAt = ({ startedAt }: CallInterval) => startedAt + NAMED_AFTER_MS;

/** Whether a visit belongs to the call that is going on, and more may happen in it before it gets its name. */
export function isOfYoungCall(engine: Engine, { call_key }: Span): boolean {
  const call = engine.gated ? null : engine.callPresence?.likely();
  return call != null && call.key === call_key && engine.now() < namedAt(call);
}

/**
 * The other visits of a call's window that got its name, such as the one in which the person waited for it. None of
 * them binds the window to that name, for the next call there is another one.
 */
export function windowsBesideCalls(
  tasks: readonly InferredTask[],
  spansById: ReadonlyMap<string, Span>,
): Set<Span> {
  const isBeside = (span: Span, task: readonly Span[]) =>
    !span.call_key && task.some(({ call_key }) => isCallHostSpan(span, call_key));
  return new Set(
    tasks.flatMap(({ span_ids }) => {
      const spans = listOf(span_ids).flatMap((id) => spansById.get(String(id)) ?? []);
      return spans.filter((span) => isBeside(span, spans));
    }),
  );
}

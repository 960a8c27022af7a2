import { aboveSkipFloor } from '../triggers.ts';
import { enqueueEmit } from './emit.ts';
import { type Engine, log, signedInUserId, tailUserId, totalSeconds } from './engine.ts';
import { finalizeOpenSpan } from './finalize.ts';
import { runFire } from './fire.ts';
import { forgetDay, forgetPerson } from './forget.ts';
import { awaitLabeling } from './routing.ts';
import { drainScrollAccum } from './scrollBouts.ts';

export type ResetReason = 'day_rollover' | 'user_change' | 'tracking_gate';

/** Ends a day, a person's turn, or tracking itself. Resets run one after another. */
export function resetState(engine: Engine, reason: ResetReason): Promise<void> {
  const reset = engine.activeReset.then(() => {
    if (reason === 'user_change') changeUser(engine);
    else return flushAndForget(engine, reason);
  });
  engine.activeReset = reset.catch(() => {});
  return reset;
}

/**
 * The first input under the new account may have done this already. Nothing is waited for: what is still out for the
 * old account finds its owner gone.
 */
function changeUser(engine: Engine): void {
  if (engine.tailOwner === null || engine.tailOwner.userId === signedInUserId(engine)) return;
  logReset(engine, 'user_change');
  forgetPerson(engine);
}

async function flushAndForget(engine: Engine, reason: 'day_rollover' | 'tracking_gate'): Promise<void> {
  const { tailOwner } = engine;
  engine.resetting = true;
  try {
    await engine.activeFire;
    await engine.activeSync;
    await endOpenVisit(engine);
    if (tailUserId(engine) !== null) {
      drainAll(engine);
      if (aboveSkipFloor(totalSeconds(engine.unclusteredSpans))) await runFire(engine, 'day_end');
      await enqueueEmit(engine);
    }
    // Somebody else signed in meanwhile: what is there now is theirs, and of today.
    if (engine.tailOwner !== tailOwner) return;
    logReset(engine, reason);
    if (reason === 'tracking_gate') {
      forgetPerson(engine);
      return;
    }
    // Work went on while the call was out.
    void endOpenVisit(engine);
    drainAll(engine);
    forgetDay(engine);
  } finally {
    engine.resetting = false;
  }
}

/** Unless it is open whether the person is still there: then the visit goes on until that shows. */
async function endOpenVisit(engine: Engine): Promise<void> {
  const isInDoubt = engine.activeSpan?.surface_type === 'app' && engine.nativeActiveTracker.hasTailCredit;
  if (!isInDoubt) await finalizeOpenSpan(engine);
}

function drainAll(engine: Engine): void {
  drainScrollAccum(engine, (span) => awaitLabeling(engine, span), { all: true });
}

function logReset(engine: Engine, reason: ResetReason): void {
  log(engine, 'state_reset', {
    reason,
    unclustered_count: engine.unclusteredSpans.length,
    labeled_spans: engine.tailLabeledSpans.length,
  });
}

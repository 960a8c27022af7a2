import { aboveSkipFloor } from '../triggers.ts';
import { enqueueEmit } from './emit.ts';
import { type Engine, log, signedInUserId, tailUserId, totalSeconds } from './engine.ts';
import { finalizeOpenSpan } from './finalize.ts';
import { runFire } from './fire.ts';
import { forgetDay, forgetPerson } from './forget.ts';
import { ensureSurfaceMap } from './hydration.ts';
import { isPresenceInDoubt } from './openSpan.ts';
import { drainScrollAccum } from './scrollBouts.ts';

const RESETS = { day_rollover: endDay, user_change: changePerson, tracking_gate: endTracking };

export type ResetReason = keyof typeof RESETS;

/** For the end of a day, another person at the computer, or a pause of tracking. Resets run one after another. */
export function resetState(engine: Engine, reason: ResetReason): Promise<void> {
  const reset = engine.activeReset.then(() => RESETS[reason](engine));
  engine.activeReset = reset.catch(() => {});
  return reset;
}

function endDay(engine: Engine): Promise<void> {
  const { tailOwner } = engine;
  return whileNothingElseIsNamed(engine, async () => {
    await endOpenVisit(engine);
    await finishWork(engine);
    // Somebody else signed in meanwhile: what the engine holds now is theirs, and of today.
    if (engine.tailOwner !== tailOwner) return;
    logReset(engine, 'day_rollover');
    // The person may have worked on while their last visits were being named.
    void endOpenVisit(engine);
    drainScrollAccum(engine, { all: true });
    forgetDay(engine);
  });
}

/**
 * Forgets the person who signed out, unless the first input under the new account has done so already. Waits for no
 * labeling call: an answer for the old account finds its `tailOwner` gone, and is dropped.
 */
function changePerson(engine: Engine): void {
  const userId = signedInUserId(engine);
  if (engine.tailOwner !== null && engine.tailOwner.userId !== userId) {
    logReset(engine, 'user_change');
    forgetPerson(engine);
  }
  ensureSurfaceMap(engine, userId);
}

/** Nothing is forgotten: the person may resume at any moment, and otherwise the engine is dropped as a whole. */
function endTracking(engine: Engine): Promise<void> {
  return whileNothingElseIsNamed(engine, async () => {
    if (!engine.gated) return;
    await finishWork(engine);
    logReset(engine, 'tracking_gate');
  });
}

/** Waits for the labeling call and the emits that are under way, and lets no other call begin until the work is done. */
async function whileNothingElseIsNamed(engine: Engine, work: () => Promise<void>): Promise<void> {
  engine.resetting = true;
  try {
    await engine.activeFire;
    await engine.activeSync;
    await work();
  } finally {
    engine.resetting = false;
  }
}

/** Has everything named that is worth a call, and writes the timeline. */
async function finishWork(engine: Engine): Promise<void> {
  if (tailUserId(engine) === null) return;
  drainScrollAccum(engine, { all: true });
  if (aboveSkipFloor(totalSeconds(engine.unclusteredSpans))) await runFire(engine, 'day_end');
  await enqueueEmit(engine);
}

/**
 * Closes the open span, unless it isn't sure yet whether the person is still there: then it stays open until that
 * shows.
 */
async function endOpenVisit(engine: Engine): Promise<void> {
  if (!isPresenceInDoubt(engine)) await finalizeOpenSpan(engine);
}

function logReset(engine: Engine, reason: ResetReason): void {
  log(engine, 'state_reset', {
    reason,
    unclustered_count: engine.unclusteredSpans.length,
    labeled_spans: engine.tailLabeledSpans.length,
  });
}

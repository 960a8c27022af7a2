import { TASK_INFERENCE_CONFIG } from '@workmosaic/shared';

const {
  FANOUT_TRIGGER_SURFACES,
  IDLE_AFTER_UNCLUSTERED_TRIGGER_SEC,
  INFERENCE_SKIP_FLOOR_SEC,
  INFERENCE_TRIGGER_UNCLUSTERED_ACTIVE_SEC,
} = TASK_INFERENCE_CONFIG;

export type TriggerReason = 'unclustered_active' | 'fanout' | 'idle_after_unclustered';

export interface TriggerMeasures {
  now: number;
  /** Waiting seconds on surfaces whose text may be sent. */
  unclusteredActiveSec: number;
  distinctSurfaces?: number;
  /** All waiting seconds. */
  pendingActiveSec?: number;
  lastInputActivityAt: number;
}

/** Less than this is not worth a labeling call. */
export function aboveSkipFloor(sec: number): boolean {
  return sec >= INFERENCE_SKIP_FLOOR_SEC;
}

/** Why the waiting visits should be named now, or null while they can wait. */
export function evaluateTriggers({
  now,
  unclusteredActiveSec,
  distinctSurfaces = 0,
  pendingActiveSec = unclusteredActiveSec,
  lastInputActivityAt,
}: TriggerMeasures): TriggerReason | null {
  if (unclusteredActiveSec >= INFERENCE_TRIGGER_UNCLUSTERED_ACTIVE_SEC) return 'unclustered_active';
  if (!aboveSkipFloor(pendingActiveSec)) return null;
  if (distinctSurfaces >= FANOUT_TRIGGER_SURFACES) return 'fanout';
  const isIdle = (now - lastInputActivityAt) / 1000 >= IDLE_AFTER_UNCLUSTERED_TRIGGER_SEC;
  return isIdle ? 'idle_after_unclustered' : null;
}

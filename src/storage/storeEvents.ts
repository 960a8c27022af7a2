import { logAppError } from '../utils/appErrorsLogger.ts';
import type { RecoveryEvent } from './sqliteRecovery.ts';

/** Tells the console and the error log what happened while a store opened, alike for every store. */
export function reportStoreEvent(
  prefix: string,
  slug: string,
  kind: RecoveryEvent,
  props: Record<string, unknown>,
): void {
  if (kind === 'quarantine') {
    console.warn(`[${prefix}] corrupt db - quarantined ${props.tier}: ${props.moved} file(s)`);
    logAppError(`${slug}_recovery`, props);
  } else if (kind === 'recovered') {
    console.warn(`[${prefix}] recovered ${props.rows} row(s) after quarantining ${props.after}`);
    logAppError(`${slug}_recovered`, props);
  } else {
    const what = props.corrupt === true ? 'corrupt db:' : 'open failed:';
    console.error(`[${prefix}] ${what}`, props.message ?? props.phase);
    logAppError(`${slug}_degraded`, props);
  }
}

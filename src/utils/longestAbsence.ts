import { ONE_DAY_MS } from '@workmosaic/shared';

/**
 * So long may a computer be off: when it is on again, all that was done before is still named, listed, linked to tickets
 * and shared. Every other limit for what comes late follows from it:
 *
 * - Teams get as many days, which is a little less than their relay keeps.
 * - While the computer is in use without a backend, visits wait for their names for a quarter of the time, as the engine
 *   goes through all that wait every few seconds. The ledger of visits keeps a day more than that in memory.
 * - Sessions are linked to tickets as long after the list of their day was written, which is after the absence.
 * - The pages and windows of a row are written down for a day longer than all this together: no session is linked
 *   without them, and one whose rows were too old for them would wait for ever.
 */
export const LONGEST_ABSENCE_DAYS = 56;
export const LONGEST_ABSENCE_MS = LONGEST_ABSENCE_DAYS * ONE_DAY_MS;
export const LONGEST_OUTAGE_MS = LONGEST_ABSENCE_MS / 4;

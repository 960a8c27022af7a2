export const ONE_MINUTE_MS = 60_000;
export const ONE_HOUR_MS = 60 * ONE_MINUTE_MS;
/** For lengths of time only. A calendar day can have 23 or 25 hours: step its key with `shiftDateKey`. */
export const ONE_DAY_MS = 24 * ONE_HOUR_MS;

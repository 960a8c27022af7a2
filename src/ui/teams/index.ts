/**
 * What the team screens say and reckon: sentences for error codes, how a member stands, the definition of a client
 * report, addresses out of a pasted list, and the sums over members' days. Dates and times are written by `time`,
 * whose functions for these screens are handed on here.
 */
export {
  formatActiveDuration,
  formatDateKeyShort,
  formatLastSeen,
  formatLongDate,
  formatMinutesHM,
  formatShortDate,
  formatTime12h,
  formatTimeInZone,
  hostDateKey as formatDateKey,
  localDateInZone,
  localDateKey,
  relativeTimeAgo,
  timeAgo,
  timeZoneShortName,
} from '../time/index.ts';
export * from './invites.ts';
export * from './memberDays.ts';
export * from './memberParts.tsx';
export * from './messages.ts';
export * from './people.ts';
export * from './reports.ts';
export * from './sections.ts';

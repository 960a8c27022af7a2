/**
 * How the pages reckon and write days and times. A day key is YYYY-MM-DD. `dayKeys` and `formats` follow the
 * computer's own clock, `zones` the zone that it is given. Texts are English; the order of month and day,
 * and the clock of 12 or 24 hours, follow the system.
 */
export * from './calendarNames.ts';
export * from './dayKeys.ts';
export * from './dayTitle.ts';
export * from './formats.ts';
export * from './zones.ts';

export * from './durations.ts';
export * from './shiftDateKey.ts';
export * from './zonedTime.ts';

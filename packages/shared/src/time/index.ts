export * from './dayRange.ts';
export * from './durations.ts';
export * from './periodLabel.ts';
export * from './shiftDateKey.ts';
export * from './timeTexts.ts';
export * from './week.ts';
export * from './zonedTime.ts';

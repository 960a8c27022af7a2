export * from './zonedTime.ts';

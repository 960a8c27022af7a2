export * from './inference/index.ts';
export * from './settings/index.ts';

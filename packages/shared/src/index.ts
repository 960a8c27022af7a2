export * from './auth/index.ts';
export * from './browsers/index.ts';
export * from './escapeHtml.ts';
export * from './inference/index.ts';
export * from './settings/index.ts';
export * from './time/index.ts';

export * from './localBackend.ts';
export * from './tokens.ts';

export * from './collapseToBlocks.ts';
export * from './matchesAnyBlockPattern.ts';
export * from './normalizeUrl.ts';
export * from './scrollFeeds.ts';
export * from './surfaceKey.ts';
export * from './taskInferenceConfig.ts';
export * from './taskTitles.ts';
export * from './validateActivityEntry.ts';

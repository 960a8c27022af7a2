/**
 * The fixed vocabulary of the settings: the tabs of the dialog, its switches, sources and choices with their texts,
 * and the small rules beside them. Other screens that show a person's settings use the same.
 */
export * from './account.ts';
export * from './integrations.ts';
export * from './links.ts';
export * from './mcpConfig.ts';
export * from './personalization.ts';
export * from './tabs.ts';
export * from './toggles.ts';
export * from './useAutosave.ts';
export * from './workContext.ts';

/**
 * The fixed vocabulary of the settings: the tabs, switches, sources and choices with their texts, and the saving
 * of typed text. Every screen that shows a person's settings uses it; the dialog is in `settingsDialog`.
 */
export * from './integrations.ts';
export * from './mcpConfig.ts';
export * from './personalization.ts';
export * from './tabs.ts';
export * from './toggles.ts';
export * from './useAutosave.ts';
export * from './workContext.ts';

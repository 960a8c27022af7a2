/**
 * The fixed vocabulary of the settings: the tabs, switches, sources and choices with their texts, the saving of
 * typed text, and the menu that connects an AI client. Every screen that shows a person's settings uses it;
 * the dialog is in `settingsDialog`.
 */
export { ConnectAiMenu, connectDesktopClient, readSnippet } from './ConnectAiMenu.tsx';
export { McpSnippetModal } from './McpSnippetModal.tsx';
export * from './mcpConfig.ts';
export * from './personalization.ts';
export * from './profileErrorText.ts';
export { SettingsRead } from './SettingsRead.tsx';
export * from './saving.ts';
export * from './tabs.ts';
export * from './ticketSources.ts';
export * from './toggles.ts';
export * from './useAutosave.ts';
export * from './useProfile.ts';
export * from './workContext.ts';

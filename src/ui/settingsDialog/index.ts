/**
 * The settings dialog and its tabs. It stands above `settings`, `teams` and `blocks`, whose parts the tabs show; a
 * screen opens it through `navigation`.
 */
export { SettingsModal } from './SettingsModal.tsx';

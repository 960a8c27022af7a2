/**
 * The settings dialog and its tabs. It stands above `settings` and `teamTab`, whose parts the tabs show; a
 * screen opens it through `navigation`.
 */
export { SettingsModal } from './SettingsModal.tsx';

/**
 * What surrounds a page in the main window: the sidebar, the status pills and the help dialog. It opens the
 * settings dialog when asked through `navigation`.
 */
export { AppShell } from './AppShell.tsx';

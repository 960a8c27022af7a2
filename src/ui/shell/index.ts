/**
 * The main window's frame: the sidebar, the status pills and the help dialog. It opens the
 * settings dialog when asked through `navigation`.
 */
export { AppShell } from './AppShell.tsx';

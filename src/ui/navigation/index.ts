/**
 * Where a screen can send the person without knowing the shell: the sections of the window, and the dialogs that
 * the shell opens on request (`useLayoutModals`).
 */
export * from './layoutModals.ts';
export * from './sections.ts';

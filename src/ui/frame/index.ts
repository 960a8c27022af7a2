/**
 * The root of the main window: providers, theme, router and error screens, and the choice between the first steps,
 * the sign-in and the program. It stands above every screen.
 */
export { drawApp } from './drawApp.tsx';

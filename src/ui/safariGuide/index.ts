/** The pictured guide to switching the extension on in Safari, for when Safari can't be asked to show the place. */
export { SafariSetupGuide } from './SafariSetupGuide.tsx';

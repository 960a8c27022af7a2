/**
 * The link to the browser extensions: the loopback server and its protocol, which browsers are connected, and
 * the demo of the first steps.
 */

export { registerExtensionHandlers } from './extensionHandlers.ts';
export { ExtensionManager } from './extensionManager.ts';
export { LocalServer } from './localServer.ts';
export { registerOnboardingHandlers } from './onboardingHandlers.ts';

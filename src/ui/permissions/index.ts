/** The screen that asks for the operating system's permissions before the program shows. */
export { PermissionGateProvider } from './PermissionGate.tsx';
export { useGrant } from './useGrant.ts';
export { PermissionPrompt } from './PermissionPrompt.tsx';

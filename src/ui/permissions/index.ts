/** The screen that asks for the operating system's permissions before the program shows. */
export { PermissionGateProvider, useRequirePermission } from './PermissionGate.tsx';
export { PermissionPrompt } from './PermissionPrompt.tsx';
export { useGrant } from './useGrant.ts';

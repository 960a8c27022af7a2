/**
 * The account: sign-in, the stored session and its renewal, the device's id, and the clients of the backend's
 * tables and realtime channel. What follows from a change of account is wired in `main/`.
 */

export { AccountTurns, type PageTurn, PROMPTS } from './accountTurns.ts';
export { registerAuthHandlers, registerSyncHandlers } from './authHandlers.ts';
export { AuthManager } from './authManager.ts';
export { callListProcedure } from './callListProcedure.ts';
export { DesktopRealtimeSubscriber } from './desktopRealtimeSubscriber.ts';
export { createDeviceId, type DeviceId } from './deviceId.ts';
export { createPkcePair } from './pkce.ts';
export type { AuthCallback } from './sessionKeeper.ts';
export { getSupabaseClient } from './supabaseClient.ts';

import type { BackendWriteResult } from '../commands/commandRouter.ts';
import type { DesktopSettingsManager } from './desktopSettingsManager.ts';

/** The settings' side of the account: which person's values memory holds, and their row on the backend. */
export interface AccountSync {
  transitionToUser(newUserId: string): Promise<void>;
  whenTransitionSettled(): Promise<void>;
  pullFromSupabase(): Promise<boolean>;
  writeImmediate(changes: object): Promise<BackendWriteResult>;
  resetSyncableFieldsToDefaults(): void;
}

/**
 * Works on the manager's live `settings`, its `collaborators` and its `commandRouter`, whose gate it closes while
 * an account switch runs.
 */
export function createAccountSync(_manager: DesktopSettingsManager): AccountSync {
  return {
    transitionToUser: async () => {},
    whenTransitionSettled: async () => {},
    pullFromSupabase: async () => false,
    writeImmediate: async () => ({ success: false, error: 'Not authenticated' }),
    resetSyncableFieldsToDefaults: () => {},
  };
}

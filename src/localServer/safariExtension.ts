import { messageOf } from '@workmosaic/shared';
import type { SafariPreferencesResult } from '../bridge/channels/extensions.ts';
import type { NativeAddons, OsName } from '../platform/platform.ts';
import { systemTimers, type Timers } from '../utils/timers.ts';
import { EXTENSION_BUNDLE_ID } from './publishedExtensions.ts';

const MAX_ATTEMPTS = 3;
const RETRY_DELAY_MS = 500;

/** The native add-on. macOS tells about the extension only to the program whose bundle contains it. */
interface SafariHelper {
  getExtensionState(bundleId: string): { found: boolean; enabled: boolean };
  showExtensionPreferences(bundleId: string): { success: boolean; error?: string };
}

export interface SafariNeeds {
  os: OsName;
  addons: Pick<NativeAddons, 'load'>;
  timers?: Timers;
}

function loadHelper({ addons }: SafariNeeds): SafariHelper {
  const helper = addons.load('safari-helper') as SafariHelper | null;
  if (!helper) throw new Error('The Safari helper is not part of this build');
  return helper;
}

export function getSafariExtensionState(needs: SafariNeeds): { found: boolean; enabled: boolean } {
  if (needs.os !== 'darwin') return { found: false, enabled: false };
  try {
    const { found, enabled } = loadHelper(needs).getExtensionState(EXTENSION_BUNDLE_ID);
    return { found: Boolean(found), enabled: Boolean(enabled) };
  } catch (error) {
    console.error('[Safari] Could not ask for the extension:', messageOf(error));
    return { found: false, enabled: false };
  }
}

export async function openSafariExtensionPreferences(needs: SafariNeeds): Promise<SafariPreferencesResult> {
  if (needs.os !== 'darwin') return { success: false, error: 'Safari is only available on macOS' };
  const { timers = systemTimers } = needs;
  try {
    const helper = loadHelper(needs);
    for (let attempt = 1; ; attempt += 1) {
      const { success, error } = await helper.showExtensionPreferences(EXTENSION_BUNDLE_ID);
      if (success) return { success: true, method: 'safari-preferences' };
      if (attempt === MAX_ATTEMPTS) return { success: false, method: 'fallback', error };
      await new Promise<void>((resolve) => void timers.after(RETRY_DELAY_MS, resolve));
    }
  } catch (error) {
    return { success: false, error: messageOf(error) };
  }
}

import type { BlocksStatus, Settings } from '@workmosaic/shared';
import type { BlockerClassification } from '../../bridge/channels/blocking.ts';
import { desktopApi } from '../desktopApi.ts';

/** The blocker's data, read once when it opens. Unreadable parts are absent. */
export interface Opening {
  classification: BlockerClassification;
  settings?: Settings;
  status?: BlocksStatus;
}

/**
 * Call it while the page loads: the verdict is pushed once, at the end of the load, which is before the blocker's own
 * code has arrived. The page is drawn when all is known, so that neither theme nor numbers change under the eyes.
 */
export async function readOpening(): Promise<Opening> {
  const api = desktopApi();
  const absent = (what: string) => (error: unknown) =>
    void console.error(`[BLOCKER] Error loading ${what}:`, error);
  const [classification, settings, status] = await Promise.all([
    new Promise<BlockerClassification>((heard) => api?.onBlockerClassification(heard)),
    api?.getSettings().catch(absent('settings')),
    api?.blocks.getStatus().catch(absent('blocks status')),
  ]);
  console.log('[BLOCKER] Received classification:', classification);
  return { classification, settings: settings ?? undefined, status };
}

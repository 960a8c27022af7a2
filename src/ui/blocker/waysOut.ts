import type { BlockerClassification } from '../../bridge/channels/blocking.ts';
import { desktopApi } from '../desktopApi.ts';

/** Each of these ends with the window gone, unless the background process fails; none of them fails itself. */

const logged = (what: string) => (error: unknown) => console.error(`[BLOCKER] ${what}:`, error);

const closeWindow = () => desktopApi()?.closeBlockerWindow().catch(logged('Error closing blocker'));

/** The answer doesn't matter: a person with no unblocks left got here by typing a phrase. */
// biome-ignore lint/correctness/useHookAtTopLevel: a request of the bridge, and no hook
const spendUnblock = () => desktopApi()?.blocks.useBlock();

export async function allowOnce(appName: string): Promise<void> {
  try {
    await spendUnblock();
    await desktopApi()?.allowAppTemporarily(appName);
  } catch (error) {
    logged('Failed to dismiss blocker')(error);
  }
}

export async function takeBreak(minutes: number): Promise<void> {
  try {
    await spendUnblock();
    await desktopApi()?.takeBreak(minutes).catch(logged('Error taking break'));
    await closeWindow();
  } catch (error) {
    logged('Failed to start break')(error);
  }
}

export async function closeApplication({ appName, processId }: BlockerClassification): Promise<void> {
  if (appName) {
    await desktopApi()
      ?.killApplication(processId ?? null, appName)
      .catch(logged('Error closing application'));
  }
  await closeWindow();
}

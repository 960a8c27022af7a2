import { DEFAULT_DAILY_QUOTA, type Settings } from '@workmosaic/shared';
import { formatDayInTz, resolveTimezone } from '../utils/dayInTz.ts';
import type { BlockStore } from './blockStore.ts';
import { type Account, signedInUser } from './signedInUser.ts';

/**
 * The block store on the file of whoever is signed in now, or null. Asked for at every use: in the middle of an
 * account switch the store may still stand on the file of the one who left.
 */
export function sessionBlockStore<Store extends Pick<BlockStore, 'ensureUser'>>(
  blockStore: Store | null | undefined,
  authManager: Pick<Account, 'getSession'> | null | undefined,
): Store | null {
  const user = signedInUser(authManager);
  return blockStore && user && blockStore.ensureUser(user.id) ? blockStore : null;
}

/** The unblocks left today by this device's ledger, or null when it can't tell. */
export function projectBlocksLeft(
  blockStore: Pick<BlockStore, 'isOpen' | 'countUnblocks'> | null | undefined,
  settings: Partial<Pick<Settings, 'daily_quota' | 'timezone'>> | null | undefined,
  now: () => number = Date.now,
): number | null {
  if (!blockStore?.isOpen()) return null;
  const quota = typeof settings?.daily_quota === 'number' ? settings.daily_quota : DEFAULT_DAILY_QUOTA;
  const today = formatDayInTz(new Date(now()), resolveTimezone(settings));
  const used = blockStore.countUnblocks(today);
  return used === null ? null : Math.max(0, quota - used);
}

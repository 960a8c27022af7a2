import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord, orElse } from '@workmosaic/shared';
import type { StringEncryption } from '../../platform/platform.ts';
import { readStoredFileSync } from '../../utils/storedFile.ts';
import { writePrivateFile } from '../workItemStore.ts';

export type TokenStore = ReturnType<typeof createTokenStore>;

/** One person's credentials, a file for each source. Without the system's encryption nothing is stored. */
export function createTokenStore(folder: string, encryption: StringEncryption) {
  const pathOf = (source: string) => join(folder, `${source}.token`);
  const requireEncryption = () => {
    if (!encryption.isAvailable()) throw new Error('keychain_unavailable');
  };

  return {
    available: () => encryption.isAvailable(),

    /** Names a credential. Every store over the same file gives the same name, so that its users can take turns. */
    key: pathOf,

    /**
     * Null also for a file that is damaged or was encrypted on another computer. Fails while it can't be read: the
     * person is still signed in to the source.
     */
    load(source: string): Record<string, unknown> | null {
      requireEncryption();
      const stored = readStoredFileSync(pathOf(source));
      const state: unknown = stored && orElse(() => JSON.parse(encryption.decrypt(stored)), null);
      return isRecord(state) ? state : null;
    },

    save(source: string, state: object): void {
      requireEncryption();
      writePrivateFile(pathOf(source), encryption.encrypt(JSON.stringify(state)), { isOldSpent: true });
    },

    remove(source: string): void {
      rmSync(pathOf(source), { force: true });
    },
  };
}

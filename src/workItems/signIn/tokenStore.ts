import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord, orElse, parseJson } from '@workmosaic/shared';
import type { StringEncryption } from '../../platform/platform.ts';
import { readStoredFileSync } from '../../utils/storedFile.ts';
import { writePrivateFile } from '../workItemStore.ts';

export type Credential = Record<string, unknown>;
export type TokenStore = ReturnType<typeof createTokenStore>;

/** One person's credentials, a file for each source. Without the system's encryption nothing is stored. */
export function createTokenStore(folder: string, encryption: StringEncryption) {
  const pathOf = (source: string) => join(folder, `${source}.token`);
  const requireEncryption = async () => {
    if (!(await encryption.isAvailable())) throw new Error('keychain_unavailable');
  };
  const encrypt = (state: object) => encryption.encrypt(JSON.stringify(state));
  const write = (source: string, encrypted: Uint8Array) =>
    writePrivateFile(pathOf(source), encrypted, { isOldSpent: true });

  async function decrypt(stored: Uint8Array | null): Promise<Credential | null> {
    const state = stored && parseJson(await encryption.decrypt(stored).catch(() => ''));
    return isRecord(state) ? state : null;
  }

  return {
    available: () => encryption.isAvailable(),

    /** Names a credential. Every store over the same file gives the same name, so that its users can take turns. */
    key: pathOf,

    /**
     * Null also for a file that is damaged or was encrypted on another computer. Fails while it can't be read: the
     * person is still signed in to the source.
     */
    async load(source: string): Promise<Credential | null> {
      await requireEncryption();
      return decrypt(readStoredFileSync(pathOf(source)));
    },

    async save(source: string, state: object): Promise<void> {
      await requireEncryption();
      write(source, await encrypt(state));
    },

    /**
     * Stores what `change` makes of the credential, unless that is null, and answers what is stored then. Encrypting takes
     * its time: a disconnect or a new sign-in meanwhile isn't undone, but shown to `change` in turn.
     */
    async update(source: string, change: (stored: Credential | null) => object | null) {
      await requireEncryption();
      for (;;) {
        const before = readStoredFileSync(pathOf(source));
        const stored = await decrypt(before);
        const changed = change(stored);
        if (!changed) return stored;
        const encrypted = await encrypt(changed);
        const now = readStoredFileSync(pathOf(source));
        if (now === before || (now && before?.equals(now))) {
          write(source, encrypted);
          return changed;
        }
      }
    },

    /** Removes the credential at once, and then answers what it was. */
    remove(source: string): Promise<Credential | null> {
      const stored = orElse(() => readStoredFileSync(pathOf(source)), null);
      rmSync(pathOf(source), { force: true });
      return decrypt(stored);
    },
  };
}

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { replaceFileSync } from '../../utils/atomicFile.ts';
import { isReadableNowSync, readStoredFileSync } from '../../utils/storedFile.ts';
import type { StringEncryption } from '../platform.ts';

const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const KEY_BYTES = 32;

/** Encrypts with a key of this data folder that only its owner can read: the workbench has no keychain. */
export function createFileKeyEncryption(keyFile: string): StringEncryption {
  let known: Buffer | null = null;
  const key = () => {
    known ??= readKey(keyFile) ?? makeKey(keyFile);
    return known;
  };
  return {
    isAvailable: async () => known !== null || isReadableNowSync(keyFile),
    async encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv('aes-256-gcm', key(), nonce);
      return Buffer.concat([nonce, cipher.update(text, 'utf8'), cipher.final(), cipher.getAuthTag()]);
    },
    async decrypt(bytes) {
      const decipher = createDecipheriv('aes-256-gcm', key(), bytes.subarray(0, NONCE_BYTES));
      decipher.setAuthTag(bytes.subarray(-TAG_BYTES));
      return (
        decipher.update(bytes.subarray(NONCE_BYTES, -TAG_BYTES), undefined, 'utf8') + decipher.final('utf8')
      );
    },
  };
}

/** Fails while the key is there and can't be read: another one would open nothing that is stored. */
function readKey(keyFile: string): Buffer | null {
  const key = readStoredFileSync(keyFile);
  return key?.length === KEY_BYTES ? key : null;
}

function makeKey(keyFile: string): Buffer {
  const key = randomBytes(KEY_BYTES);
  mkdirSync(dirname(keyFile), { recursive: true });
  replaceFileSync(keyFile, key);
  return key;
}

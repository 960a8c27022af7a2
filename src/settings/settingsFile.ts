import { mkdir, rename } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isRecord, messageOf } from '@workmosaic/shared';
import { logAppError } from '../utils/appErrorsLogger.ts';
import { replaceFile } from '../utils/atomicFile.ts';
import { readStoredFile, textIn } from '../utils/storedFile.ts';

type StoredObject = Record<string, unknown>;

export interface SettingsFileListener {
  /** The latest change isn't stored yet. */
  onUnsaved?(): void;
  /** What was read is no settings, so all that it held is lost. */
  onDamaged?(): void;
}

/** The settings file: one JSON object, always written whole. */
export class SettingsFile {
  readonly path: string;
  readonly #current: () => object;
  readonly #listener: SettingsFileListener;
  #running: Promise<boolean> | null = null;
  #followUp: Promise<boolean> | null = null;
  /** The file must not be written over: it was never read, or it is damaged and couldn't be set aside. */
  #isProtected = true;
  /** The person has been told that their latest change isn't stored yet. */
  #isFailureReported = false;
  #isDamageReported = false;

  /** `current` answers the object to store, as it is when a write starts. */
  constructor(path: string, current: () => object, listener: SettingsFileListener = {}) {
    this.path = path;
    this.#current = current;
    this.#listener = listener;
  }

  /**
   * Null where there are no settings yet. Fails with `UnreadableFile` when they can't be read now; what was read and
   * is no settings is kept as a copy beside the new file, in place of an earlier such copy.
   */
  async read(): Promise<StoredObject | null> {
    const content = await readStoredFile(this.path);
    const stored = content && settingsIn(textIn(content));
    this.#isProtected = false;
    if (stored instanceof Error) {
      console.error('[SETTINGS] Error loading settings:', stored);
      logAppError('settings_persist_failed', { phase: 'load', message: messageOf(stored) });
      await this.#setAside().catch((reason) => {
        console.error('[SETTINGS] Could not set the damaged settings aside:', reason);
      });
      if (!this.#isDamageReported) this.#listener.onDamaged?.();
      this.#isDamageReported = true;
      return null;
    }
    return stored;
  }

  async #setAside(): Promise<void> {
    this.#isProtected = true;
    await rename(this.path, `${this.path}.corrupt`).catch((error) => {
      if (error.code !== 'ENOENT') throw error;
    });
    this.#isProtected = false;
  }

  async replace(content: object): Promise<void> {
    await replaceFile(this.path, JSON.stringify(content, null, 2));
  }

  /**
   * Writes the current object. Requests made during a write fold into one more write behind it, and each settles
   * when the write that carries its change has ended. False when it failed: the next write carries the change again.
   */
  save(): Promise<boolean> {
    this.#isFailureReported = false;
    return this.saveAgain();
  }

  /** `save` without another complaint when it fails. */
  saveAgain(): Promise<boolean> {
    if (this.#running === null) return this.#startWrite();
    this.#followUp ??= this.#running.then(() => {
      this.#followUp = null;
      return this.#startWrite();
    });
    return this.#followUp;
  }

  #startWrite(): Promise<boolean> {
    this.#running = this.#write().then((isSaved) => {
      // With a follow-up waiting, the writer stays busy until that one has begun.
      if (this.#followUp === null) this.#running = null;
      return isSaved;
    });
    return this.#running;
  }

  async #write(): Promise<boolean> {
    try {
      if (this.#isProtected) await this.#liftProtection();
      await mkdir(dirname(this.path), { recursive: true });
      await this.replace(this.#current());
      return true;
    } catch (error) {
      console.error('[SETTINGS] Error saving settings:', error);
      if (!this.#isFailureReported) {
        logAppError('settings_persist_failed', { phase: 'save', message: messageOf(error) });
        this.#listener.onUnsaved?.();
      }
      this.#isFailureReported = true;
      return false;
    }
  }

  /** Fails while the file still holds what must not be written over. */
  async #liftProtection(): Promise<void> {
    if ((await this.read()) !== null) {
      this.#isProtected = true;
      throw new Error('The stored settings were never loaded');
    }
    if (this.#isProtected) throw new Error('The damaged settings are still in place');
  }
}

function settingsIn(text: string): StoredObject | Error {
  try {
    const stored: unknown = JSON.parse(text);
    return isRecord(stored) ? stored : new Error('The settings file holds no object');
  } catch (error) {
    return error as Error;
  }
}

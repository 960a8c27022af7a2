import { existsSync } from 'node:fs';
import { mkdir, readFile, rename } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isRecord, messageOf } from '@workmosaic/shared';
import { logAppError } from '../utils/appErrorsLogger.ts';
import { replaceFile } from '../utils/atomicFile.ts';

type StoredObject = Record<string, unknown>;

/** The settings file: one JSON object, always written whole. */
export class SettingsFile {
  readonly path: string;
  private readonly current: () => object;
  private readonly onUnsaved?: () => void;
  private running: Promise<void> | null = null;
  private followUp: Promise<void> | null = null;
  /** What lies on the disk could not be read and must not be written over. */
  private holdsUnreadable = false;

  /** `current` answers the object to store, as it is when a write starts. */
  constructor(path: string, current: () => object, onUnsaved?: () => void) {
    this.path = path;
    this.current = current;
    this.onUnsaved = onUnsaved;
  }

  exists(): boolean {
    return existsSync(this.path);
  }

  async read(): Promise<StoredObject> {
    const text = await readFile(this.path, 'utf8');
    // Some editors begin a file with a byte-order mark, which is no JSON.
    const stored: unknown = JSON.parse(text.replace(/^\uFEFF/, ''));
    if (!isRecord(stored)) {
      throw new Error('The settings file holds no object');
    }
    return stored;
  }

  /** Keeps a file that can't be read as a copy beside the new one, in place of an earlier such copy. */
  async setAside(): Promise<void> {
    this.holdsUnreadable = true;
    await rename(this.path, `${this.path}.corrupt`).catch((error) => {
      if (error.code !== 'ENOENT') throw error;
    });
    this.holdsUnreadable = false;
  }

  async replace(content: object): Promise<void> {
    await replaceFile(this.path, JSON.stringify(content, null, 2));
  }

  /**
   * Writes the current object. Requests made during a write fold into one more write behind it, and each settles
   * when the write that carries its change has ended. Never fails: the next write carries the change again.
   */
  save(): Promise<void> {
    if (this.running === null) return this.startWrite();
    this.followUp ??= this.running.then(() => {
      this.followUp = null;
      return this.startWrite();
    });
    return this.followUp;
  }

  private startWrite(): Promise<void> {
    this.running = this.write().then(() => {
      // With a follow-up waiting, the writer stays busy until that one has begun.
      if (this.followUp === null) this.running = null;
    });
    return this.running;
  }

  private async write(): Promise<void> {
    try {
      if (this.holdsUnreadable) await this.setAside();
      await mkdir(dirname(this.path), { recursive: true });
      await this.replace(this.current());
    } catch (error) {
      console.error('[SETTINGS] Error saving settings:', error);
      logAppError('settings_persist_failed', { phase: 'save', message: messageOf(error) });
      this.onUnsaved?.();
    }
  }
}

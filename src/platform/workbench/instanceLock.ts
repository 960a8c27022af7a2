import { rmSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import type { Stop } from '../platform.ts';
import { Letterbox } from './letterbox.ts';

/**
 * One running program for each data folder. The lock is the operating system's own lock on a file, so it goes
 * with its process, however that ends, and nothing stale can keep the next start out.
 */
export class InstanceLock {
  readonly #file: string;
  readonly #launches: Letterbox<string[]>;
  #held: Database.Database | null = null;

  constructor(dataFolder: string) {
    this.#file = join(dataFolder, 'instance.lock');
    this.#launches = new Letterbox(join(dataFolder, 'second-launches'));
  }

  /** Whether this process is the one. */
  hold(): boolean {
    if (this.#held) return true;
    const lock = this.#lock();
    if (!lock) return false;
    this.#held = lock;
    this.#launches.open();
    return true;
  }

  /** Null when another process has it. */
  #lock(): Database.Database | null {
    const lock = new Database(this.#file, { timeout: 0 });
    try {
      lock.pragma('journal_mode = MEMORY');
      lock.exec('BEGIN EXCLUSIVE');
      return lock;
    } catch (error) {
      lock.close();
      const { code } = error as { code?: string };
      if (code === 'SQLITE_BUSY') return null;
      // Nobody can hold a file that is no lock.
      if (code !== 'SQLITE_NOTADB') throw error;
      rmSync(this.#file);
      return this.#lock();
    }
  }

  /** As `hold`; where another process is the one, it gets this launch's arguments. */
  acquire(argv: readonly string[]): boolean {
    if (this.hold()) return true;
    this.#launches.post([...argv]);
    return false;
  }

  onSecondLaunch(listener: (argv: string[]) => void): Stop {
    return this.#launches.onLetter(listener);
  }

  release(): void {
    this.#launches.close();
    this.#held?.close();
    this.#held = null;
  }
}

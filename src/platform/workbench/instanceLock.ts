import { type FSWatcher, mkdirSync, readdirSync, readFileSync, rmSync, watch } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { replaceFileSync } from '../../main/utils/atomicFile.ts';
import type { Stop } from '../platform.ts';

/**
 * One running program for each data folder. The lock is the operating system's own lock on a file, so it goes
 * with its process, however that ends, and nothing stale can keep the next start out. A later start leaves its
 * arguments in a folder that the first one watches.
 */
export class InstanceLock {
  readonly #file: string;
  readonly #letters: string;
  readonly #watchers = new Set<FSWatcher>();
  #held: Database.Database | null = null;

  constructor(dataFolder: string) {
    this.#file = join(dataFolder, 'instance.lock');
    this.#letters = join(dataFolder, 'second-launches');
  }

  /** Whether this process is the one. */
  hold(): boolean {
    if (this.#held) return true;
    mkdirSync(this.#letters, { recursive: true });
    const lock = this.#lock();
    if (!lock) return false;
    this.#held = lock;
    for (const name of readdirSync(this.#letters)) rmSync(join(this.#letters, name), { force: true });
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
    replaceFileSync(join(this.#letters, `${process.pid}-${Date.now()}.json`), JSON.stringify(argv));
    return false;
  }

  onSecondLaunch(listener: (argv: string[]) => void): Stop {
    const read = () => {
      for (const name of readdirSync(this.#letters).filter((file) => file.endsWith('.json'))) {
        const letter = join(this.#letters, name);
        const argv = JSON.parse(readFileSync(letter, 'utf8')) as string[];
        rmSync(letter, { force: true });
        listener(argv);
      }
    };
    const watcher = watch(this.#letters, { persistent: false }, read);
    this.#watchers.add(watcher);
    read();
    return () => watcher.close();
  }

  release(): void {
    for (const watcher of this.#watchers) watcher.close();
    this.#held?.close();
    this.#held = null;
  }
}

import { type FSWatcher, mkdirSync, readdirSync, readFileSync, rmSync, watch } from 'node:fs';
import { join } from 'node:path';
import { replaceFileSync } from '../../utils/atomicFile.ts';
import type { Stop } from '../platform.ts';

/** A folder through which other processes tell this one something, without waiting for it. */
export class Letterbox<Letter> {
  readonly #folder: string;
  readonly #watchers = new Set<FSWatcher>();

  constructor(folder: string) {
    this.#folder = folder;
  }

  /** Makes the folder, and throws away what came for an earlier process. */
  open(): void {
    mkdirSync(this.#folder, { recursive: true });
    for (const name of readdirSync(this.#folder)) rmSync(join(this.#folder, name), { force: true });
  }

  post(letter: Letter): void {
    replaceFileSync(join(this.#folder, `${process.pid}-${Date.now()}.json`), JSON.stringify(letter));
  }

  onLetter(listener: (letter: Letter) => void): Stop {
    const read = () => {
      for (const name of readdirSync(this.#folder).filter((file) => file.endsWith('.json'))) {
        const path = join(this.#folder, name);
        const letter = JSON.parse(readFileSync(path, 'utf8')) as Letter;
        rmSync(path, { force: true });
        listener(letter);
      }
    };
    const watcher = watch(this.#folder, { persistent: false }, read);
    this.#watchers.add(watcher);
    read();
    return () => watcher.close();
  }

  close(): void {
    for (const watcher of this.#watchers) watcher.close();
  }
}

import { existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { onceReleasedSync } from '../../src/utils/heldFiles.ts';

/** These carry a hash of their content in their names. */
const HASHED = ['assets', 'parts'];

const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1));

/**
 * Moves what was built into `FOLDER-new` to the folder itself. At each moment its files are those of one whole build:
 * the parts come first, then what names them, and only then goes what no file names any more.
 */
export function publishBuild(folder: string, { keepOld }: { keepOld: boolean }): void {
  const fresh = `${folder}-new`;
  const isPart = (file: string) => HASHED.includes(basename(dirname(file)));
  const files = filesIn(fresh);
  const old = existsSync(folder)
    ? filesIn(folder).filter((file) => isPart(file) && !files.includes(file))
    : [];
  for (const file of [...files.filter(isPart), ...files.filter((each) => !isPart(each))]) {
    const place = join(folder, file);
    if (isPart(file) && existsSync(place)) continue;
    mkdirSync(dirname(place), { recursive: true });
    onceReleasedSync(() => renameSync(join(fresh, file), place));
  }
  if (!keepOld) for (const file of old) rmSync(join(folder, file), { force: true });
  rmSync(fresh, { recursive: true });
}

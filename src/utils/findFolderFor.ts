import { lstatSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isDiskFull } from './atomicFile.ts';
import { isMissing } from './heldFiles.ts';

/**
 * The first folder that has the file already or, failing that, takes files. One that takes none for a while still has
 * what the person chose: another folder would mean to begin anew.
 */
export function findFolderFor(
  fileName: string,
  folders: readonly string[],
  probeName?: string,
): string | undefined {
  return folders.find((folder) => mayHold(join(folder, fileName)) || isWritableFolder(folder, probeName));
}

/** Whether the file is there, or may be: one that can't be looked at now counts too. */
function mayHold(path: string): boolean {
  try {
    lstatSync(path);
    return true;
  } catch (error) {
    return !isMissing(error);
  }
}

/**
 * Whether the folder exists, or can be made, and takes files. Only writing a file and removing it again proves that.
 */
function isWritableFolder(folder: string, probeName = '.write-test'): boolean {
  const probe = join(folder, probeName);
  try {
    mkdirSync(folder, { recursive: true });
    writeFileSync(probe, 'test');
    rmSync(probe);
    return true;
  } catch (error) {
    // On a full disk what the person has still lies here: another folder would mean to begin anew.
    return isDiskFull(error);
  }
}

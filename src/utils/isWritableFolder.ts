import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isDiskFull } from './atomicFile.ts';

/**
 * Whether the folder exists, or can be made, and takes files. Only writing a file and removing it again proves that.
 */
export function isWritableFolder(folder: string, probeName = '.write-test'): boolean {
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

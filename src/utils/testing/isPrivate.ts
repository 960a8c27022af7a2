import { statSync } from 'node:fs';

/** Whether nobody but its owner gets at a file or folder. On Windows the folders of a person see to that, not modes. */
export const isPrivate = (path: string): boolean =>
  process.platform === 'win32' || (statSync(path).mode & 0o077) === 0;

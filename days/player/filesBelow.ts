import { readdirSync } from 'node:fs';
import { sep } from 'node:path';

/** Everything in a folder and below it, with `/` in the paths also on Windows. */
export function filesBelow(folder: string): string[] {
  const paths = readdirSync(folder, { recursive: true, encoding: 'utf8' });
  return paths.map((path) => path.replaceAll(sep, '/'));
}

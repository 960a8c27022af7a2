import { readdirSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { checkLayers } from './layers/checkLayers.ts';
import { SOURCE_FILE } from './layers/sourceFile.ts';

const root = resolve(import.meta.dirname, '..');
const read = (path: string) => readFileSync(join(root, path), 'utf8');

function* sourcePaths(folder: string): Generator<string> {
  for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
    if (entry.name === 'node_modules') continue;
    const path = `${folder}/${entry.name}`;
    if (entry.isDirectory()) yield* sourcePaths(path);
    else if (SOURCE_FILE.test(path)) yield path;
  }
}

const paths = ['packages', 'src', 'backend', 'days', 'scripts', 'tests'].flatMap((top) => [
  ...sourcePaths(top),
]);
const problems = checkLayers(
  Object.fromEntries(paths.map((path) => [path, read(path)])),
  JSON.parse(read('package.json')),
);

for (const problem of problems) console.error(problem);
if (problems.length > 0) process.exitCode = 1;

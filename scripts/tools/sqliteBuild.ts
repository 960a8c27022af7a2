import { readdirSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';

/**
 * `better-sqlite3` brings its sources and a build for each system, 27 MB. This leaves the build that this system loads,
 * and answers its path.
 */
export function keepOwnSqlite(packages: string): string {
  const sqlite = join(packages, 'better-sqlite3');
  const build: string = createRequire(import.meta.url)(join(sqlite, 'lib', 'binding.js')).getPrebuildPath();
  const builds = readdirSync(join(sqlite, 'prebuilds')).map((name) => join(sqlite, 'prebuilds', name));
  const sources = ['deps', 'src'].map((name) => join(sqlite, name));
  for (const each of [...sources, ...builds])
    if (each !== build) rmSync(each, { recursive: true, force: true });
  return build;
}

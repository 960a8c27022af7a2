import { readdirSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { basename, join } from 'node:path';

/**
 * `better-sqlite3` brings its sources and a build for each system, 27 MB. This leaves the build that this system loads,
 * and answers its path.
 */
export function keepOwnSqlite(packages: string): string {
  const sqlite = join(packages, 'better-sqlite3');
  const builds = join(sqlite, 'prebuilds');
  const { getPrebuildPath } = createRequire(import.meta.url)(join(sqlite, 'lib', 'binding.js'));
  // Behind a link, as a Mac's temporary files are, the package tells another folder than this one.
  const own = basename(getPrebuildPath());
  const others = readdirSync(builds).filter((name) => name !== own);
  for (const part of ['deps', 'src', ...others.map((name) => join('prebuilds', name))])
    rmSync(join(sqlite, part), { recursive: true, force: true });
  return join(builds, own);
}

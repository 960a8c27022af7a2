import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';

/**
 * `better-sqlite3` brings its sources and a build for each system, 27 MB. This leaves those that this system loads, for
 * either processor: the shell may run on another than Node does.
 */
export function keepOwnSqlite(packages: string): void {
  const sqlite = join(packages, 'better-sqlite3');
  const others = readdirSync(join(sqlite, 'prebuilds')).filter(
    (name) => !name.startsWith(`${process.platform}-`),
  );
  for (const part of ['deps', 'src', ...others.map((name) => join('prebuilds', name))])
    rmSync(join(sqlite, part), { recursive: true, force: true });
}

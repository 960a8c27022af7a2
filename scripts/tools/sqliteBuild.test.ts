import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { keepOwnSqlite } from './sqliteBuild.ts';

it('leaves the build of this system, also in a folder behind a link', () => {
  const place = mkdtempSync(join(tmpdir(), 'sqlite-'));
  onTestFinished(() => rmSync(place, { recursive: true }));
  const sqlite = join(place, 'packages', 'better-sqlite3');
  for (const folder of ['lib', 'src', 'deps', 'prebuilds'])
    mkdirSync(join(sqlite, folder), { recursive: true });
  for (const name of ['own.node', 'other.node']) writeFileSync(join(sqlite, 'prebuilds', name), '');
  const answer = `exports.getPrebuildPath = () => require('node:path').join(__dirname, '../prebuilds/own.node');`;
  writeFileSync(join(sqlite, 'lib', 'binding.js'), answer);
  const link = join(place, 'link');
  symlinkSync(join(place, 'packages'), link, 'junction');
  expect(keepOwnSqlite(link)).toBe(join(link, 'better-sqlite3', 'prebuilds', 'own.node'));
  expect(readdirSync(join(sqlite, 'prebuilds'))).toEqual(['own.node']);
  expect(readdirSync(sqlite).sort()).toEqual(['lib', 'prebuilds']);
});

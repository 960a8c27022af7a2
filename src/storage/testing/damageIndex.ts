import { readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { sqliteEngine } from '../sqliteEngine.ts';

const PAGE_BYTES = 4096;

/** Damages the first page of an index, and gives the file this time of change. Returns its bytes. */
export function damageIndex(
  filePath: string,
  { index, damage, changedAt }: { index: string; damage: (page: Buffer) => void; changedAt: Date },
): Buffer {
  const reader = new (sqliteEngine()!)(filePath, { readonly: true });
  const root = reader
    .prepare('SELECT rootpage FROM sqlite_schema WHERE name = ?')
    .pluck()
    .get(index) as number;
  reader.close();
  const bytes = readFileSync(filePath);
  damage(bytes.subarray((root - 1) * PAGE_BYTES, root * PAGE_BYTES));
  writeFileSync(filePath, bytes);
  utimesSync(filePath, changedAt, changedAt);
  return bytes;
}

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

/** A folder with these log files. A record that is a text is written as it is, to play a damaged line. */
export function aLogsFolder(files: Record<string, unknown[]>): string {
  const folder = mkdtempSync(join(tmpdir(), 'wm-logs-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  for (const [name, records] of Object.entries(files)) {
    const lines = records.map((record) => (typeof record === 'string' ? record : JSON.stringify(record)));
    writeFileSync(join(folder, name), `${lines.join('\n')}\n`);
  }
  return folder;
}

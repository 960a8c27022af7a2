import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { expect, it } from 'vitest';

it.each([
  ['20.18.3', 1],
  ['20.19.0', 0],
  ['21.7.3', 1],
  ['22.11.0', 1],
  ['22.12.0', 0],
  ['23.0.0', 0],
])('ends on Node %s with code %i', (node, code) => {
  const versions = JSON.stringify({ ...process.versions, node });
  const pretend = `data:text/javascript,Object.defineProperty(process, 'versions', { value: ${versions} })`;
  const script = join(import.meta.dirname, 'setup.mjs');
  expect(spawnSync(process.execPath, ['--import', pretend, script, '--no-browser']).status).toBe(code);
});

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, expect, it } from 'vitest';
import { publishBuild } from './publishBuild.ts';
import { takeTurn } from './takeTurn.mjs';

const place = mkdtempSync(join(tmpdir(), 'build-'));
afterEach(() => rmSync(place, { recursive: true, force: true }));

it('leaves a running program the parts that it was begun with, until it has ended', () => {
  const folder = join(place, 'dist');
  const build = (version: string, keepOld: boolean) => {
    mkdirSync(join(`${folder}-new`, 'assets'), { recursive: true });
    for (const [file, text] of [
      ['index.html', version],
      [`assets/page-${version}.js`, version],
      ['assets/logo-1.svg', 'logo'],
    ])
      writeFileSync(join(`${folder}-new`, file), text);
    publishBuild(folder, { keepOld });
    return [readFileSync(join(folder, 'index.html'), 'utf8'), ...readdirSync(join(folder, 'assets')).sort()];
  };
  expect(build('a', false)).toEqual(['a', 'logo-1.svg', 'page-a.js']);
  expect(build('b', true)).toEqual(['b', 'logo-1.svg', 'page-a.js', 'page-b.js']);
  expect(build('c', false)).toEqual(['c', 'logo-1.svg', 'page-c.js']);
});

it('takes its turn after another process, also after one that was killed with it', async () => {
  const module = JSON.stringify(pathToFileURL(join(import.meta.dirname, 'takeTurn.mjs')));
  const hold = `const { takeTurn } = await import(${module}); takeTurn(${JSON.stringify(place)}); console.log('held');`;
  const other = spawn(process.execPath, ['--input-type=module', '-e', `${hold} setInterval(() => {}, 1e6);`]);
  await once(other.stdout, 'data');
  const next = spawn(process.execPath, ['--input-type=module', '-e', hold]);
  const [said] = await once(next.stdout, 'data');
  expect(String(said)).toContain('Waiting for another terminal');
  other.kill('SIGKILL');
  const [then] = await once(next.stdout, 'data');
  expect(String(then)).toContain('held');
  await once(next, 'exit');
  takeTurn(place)();
  expect(readdirSync(place)).toEqual([]);
});

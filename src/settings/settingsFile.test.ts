import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { isPrivate } from '../utils/testing/isPrivate.ts';
import { SettingsFile } from './settingsFile.ts';
import { testFolder } from './testing/testManager.ts';

const CHILD = `
  const { SettingsFile } = await import(process.argv[1]);
  const settings = { list: ['kept'] };
  const file = new SettingsFile(process.argv[2], () => settings);
  await file.save();
  settings.list = Array(500000).fill('never stored');
  await file.save();`;

// Only a shell of POSIX can limit a file's size.
it.skipIf(process.platform === 'win32')(
  'holds the old content whole when a write breaks off half way',
  () => {
    const path = join(testFolder(), 'settings.json');
    const module = new URL('./settingsFile.ts', import.meta.url).href;
    const child = ['--import', 'tsx', '--input-type=module', '-e', CHILD, module, path];
    // The limit cuts every write off at the same byte, as a kill or a full disk would at any.
    spawnSync('sh', ['-c', 'ulimit -f 2000 && exec "$0" "$@"', process.execPath, ...child]);
    expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({ list: ['kept'] });
  },
  60_000,
);

it('folds requests made during a write into one more write that carries them all', async () => {
  const settings: Record<string, number> = { a: 1 };
  const written: object[] = [];
  const path = join(testFolder(), 'settings.json');
  const file = new SettingsFile(path, () => {
    written.push({ ...settings });
    return settings;
  });
  const requests: Promise<unknown>[] = [file.save()];
  for (const key of ['b', 'c', 'd']) {
    settings[key] = 1;
    requests.push(file.save().then(() => expect(readFileSync(path, 'utf8')).toContain('"d"')));
  }
  await Promise.all(requests);
  expect(written).toHaveLength(2);
  expect(written[1]).toEqual({ a: 1, b: 1, c: 1, d: 1 });

  await file.save();
  expect(written).toHaveLength(3);
  expect(isPrivate(path)).toBe(true);
});

it('never writes over content that could neither be read nor set aside', async () => {
  const path = join(testFolder(), 'settings.json');
  writeFileSync(path, '{ "half": ');
  // A folder of that name stands for whatever keeps the system from renaming the file.
  mkdirSync(`${path}.corrupt`);
  const file = new SettingsFile(path, () => ({ fresh: true }));
  expect(await file.read()).toBeNull();

  await file.save();
  expect(readFileSync(path, 'utf8')).toBe('{ "half": ');

  rmdirSync(`${path}.corrupt`);
  await file.save();
  expect(readFileSync(`${path}.corrupt`, 'utf8')).toBe('{ "half": ');
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({ fresh: true });
  expect(existsSync(`${path}.tmp`)).toBe(false);
});

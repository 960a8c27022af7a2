import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { expect, it, vi } from 'vitest';
import { SettingsFile } from './settingsFile.ts';
import { testFolder } from './testManager.ts';

const CHILD = `
  const { SettingsFile } = await import(process.argv[1]);
  const settings = { round: 0, list: [], end: 0 };
  const file = new SettingsFile(process.argv[2], () => settings);
  for (;;) {
    settings.round = settings.end = settings.round + 1;
    settings.list = Array(20000).fill('entry ' + settings.round);
    console.log(settings.round);
    await file.save();
  }`;

/** Writes settings in another process and kills it while it is busy with the given round. */
async function killWhileWriting(path: string, round: number): Promise<void> {
  const module = new URL('./settingsFile.ts', import.meta.url).href;
  const child = spawn(process.execPath, [
    '--import',
    'tsx',
    '--input-type=module',
    '-e',
    CHILD,
    module,
    path,
  ]);
  const ended = new Promise((resolve) => child.once('close', resolve));
  for await (const line of createInterface({ input: child.stdout })) {
    if (Number(line) >= round) child.kill('SIGKILL');
  }
  await ended;
}

it('is whole after a kill in the middle of any write', async () => {
  const folder = testFolder();
  const rounds = [2, 3, 5, 8, 13, 21];
  const survivors = await Promise.all(
    rounds.map(async (round) => {
      const path = join(folder, `${round}.json`);
      await killWhileWriting(path, round);
      return JSON.parse(readFileSync(path, 'utf8'));
    }),
  );
  survivors.forEach(({ round, list, end }, index) => {
    expect(round).toBeGreaterThanOrEqual(rounds[index] - 1);
    expect([end, list.length, list.at(-1)]).toEqual([round, 20000, `entry ${round}`]);
  });
});

it('folds requests made during a write into one more write that carries them all', async () => {
  const settings: Record<string, number> = { a: 1 };
  const written: object[] = [];
  const path = join(testFolder(), 'settings.json');
  const file = new SettingsFile(path, () => {
    written.push({ ...settings });
    return settings;
  });
  const requests = [file.save()];
  for (const key of ['b', 'c', 'd']) {
    settings[key] = 1;
    requests.push(file.save().then(() => expect(readFileSync(path, 'utf8')).toContain('"d"')));
  }
  await Promise.all(requests);
  expect(written).toHaveLength(2);
  expect(written[1]).toEqual({ a: 1, b: 1, c: 1, d: 1 });

  await file.save();
  expect(written).toHaveLength(3);
  expect(statSync(path).mode & 0o777).toBe(0o600);
});

it('never writes over content that could neither be read nor set aside', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const path = join(testFolder(), 'settings.json');
  writeFileSync(path, '{ "half": ');
  // A folder of that name stands for whatever keeps the system from renaming the file.
  mkdirSync(`${path}.corrupt`);
  const file = new SettingsFile(path, () => ({ fresh: true }));
  await expect(file.setAside()).rejects.toThrow();

  await file.save();
  expect(readFileSync(path, 'utf8')).toBe('{ "half": ');

  rmdirSync(`${path}.corrupt`);
  await file.save();
  expect(readFileSync(`${path}.corrupt`, 'utf8')).toBe('{ "half": ');
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({ fresh: true });
  expect(existsSync(`${path}.tmp`)).toBe(false);
});

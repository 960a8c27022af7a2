import { mkdirSync, mkdtempSync, readFileSync, rmdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { KeptFile, readStoredFile, readStoredFileSync, UnreadableFile } from './storedFile.ts';

function aFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'stored-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

it('tells a file that is absent from one that can’t be read', async () => {
  const folder = aFolder();
  writeFileSync(join(folder, 'there'), 'text');
  // A folder stands for a file that something else holds.
  mkdirSync(join(folder, 'held'));
  for (const read of [async (path: string) => readStoredFileSync(path), readStoredFile]) {
    expect((await read(join(folder, 'there')))?.toString()).toBe('text');
    expect(await read(join(folder, 'none'))).toBeNull();
    expect(await read(join(folder, 'there', 'below'))).toBeNull();
    await expect(read(join(folder, 'held'))).rejects.toThrow(UnreadableFile);
  }
});

it.runIf(process.platform === 'win32')('takes no file for absent while its whole drive is', () => {
  for (const drive of ['Q:', String.raw`\\nowhere\share`]) {
    expect(() => readStoredFileSync(`${drive}\\settings.json`)).toThrow(UnreadableFile);
  }
});

it('joins what is in memory with a file that could not be read at first, and never writes over it', () => {
  const path = join(aFolder(), 'list.json');
  mkdirSync(path);
  let list = ['new'];
  const file = new KeptFile(path, (text) => {
    list = [...JSON.parse(text), ...list];
  });
  const write = () => file.write(() => JSON.stringify(list));
  expect(file.tryToRead()).toBe(false);
  expect(write).toThrow(UnreadableFile);
  rmdirSync(path);
  writeFileSync(path, '["old"]');
  write();
  list.push('newer');
  write();
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual(['old', 'new', 'newer']);
});

import * as fs from 'node:fs';
import * as promises from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { replaceFile, replaceFileSync } from './atomicFile.ts';

vi.mock('node:fs', async (original) => {
  const actual = await original<typeof fs>();
  return { ...actual, renameSync: vi.fn(actual.renameSync) };
});
vi.mock('node:fs/promises', async (original) => {
  const actual = await original<typeof promises>();
  return { ...actual, rename: vi.fn(actual.rename) };
});

it('replaces a file that something else has open for a moment, and leaves none beside it', async () => {
  const folder = fs.mkdtempSync(join(tmpdir(), 'atomic-'));
  onTestFinished(() => fs.rmSync(folder, { recursive: true }));
  const path = join(folder, 'settings.json');
  const refusal = Object.assign(new Error('operation not permitted'), { code: 'EPERM' });
  const refuse = () => {
    throw refusal;
  };

  vi.mocked(promises.rename).mockRejectedValueOnce(refusal).mockRejectedValueOnce(refusal);
  await replaceFile(path, 'first');
  expect(fs.readFileSync(path, 'utf8')).toBe('first');
  vi.mocked(fs.renameSync).mockImplementationOnce(refuse);
  replaceFileSync(path, 'second');
  expect(fs.readFileSync(path, 'utf8')).toBe('second');

  vi.mocked(fs.renameSync).mockImplementation(refuse);
  expect(() => replaceFileSync(path, 'third')).toThrow(refusal);
  expect(fs.readdirSync(folder)).toEqual(['settings.json']);
});

import { readFileSync } from 'node:fs';
import { expect, it, vi } from 'vitest';
import { pageValues } from './pageValues.mjs';

vi.mock('node:fs', { spy: true });

it('gives the pages what everybody may know, from the file and the environment, and a package only its file', () => {
  const files: Record<string, string> = {
    'build-values.json':
      '{ "SUPABASE_URL": "https://a.example", "GITHUB_APP_CLIENT_SECRET": "secret", "PUBLIC_A": "1" }',
    '.env': 'SUPABASE_URL=https://b.example\nPUBLIC_A=',
  };
  vi.mocked(readFileSync).mockImplementation((path) => files[String(path).split(/[\\/]/).at(-1)!]);
  vi.stubEnv('SUPABASE_URL', 'https://c.example');
  vi.stubEnv('GITHUB_APP_SLUG', 'mosaic');
  const values = () =>
    [pageValues(), pageValues({ packaged: true })].map((each) => [each.SUPABASE_URL, each.PUBLIC_A]);
  expect(values()).toEqual([
    ['https://c.example', '1'],
    ['https://a.example', '1'],
  ]);
  vi.stubEnv('SUPABASE_URL', '');
  expect(values()[0][0]).toBe('https://b.example');
  expect(JSON.stringify(pageValues())).not.toMatch(/secret|mosaic/);
});

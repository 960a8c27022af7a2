import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { teamDbName } from '../../teams/index.ts';
import { setLogFolder } from '../../utils/logToFile.ts';
import { createTools } from './createTools.ts';
import type { Tool } from './toolReply.ts';

vi.mock('node:module', async (importOriginal) => ({
  ...(await importOriginal<typeof import('node:module')>()),
  createRequire: () => () => {
    throw new Error('Cannot find module bindings');
  },
}));

it('says that SQLite does not load, and never that there is no history', async () => {
  const userDataDir = mkdtempSync(join(tmpdir(), 'mcp-'));
  onTestFinished(() => rmSync(userDataDir, { recursive: true }));
  writeFileSync(join(userDataDir, teamDbName('t1')), '');
  setLogFolder(userDataDir);

  const own = createTools({ userDataDir }) as object as Record<string, Tool>;
  const ofTeams = createTools({ userDataDir, mode: 'team' }) as object as Record<string, Tool>;
  const told = { text: expect.stringContaining('SQLite does not load'), isError: true };
  expect([await own.overview(), await ofTeams.list_members()]).toEqual([told, told]);
  expect(readFileSync(join(userDataDir, 'blocking.log'), 'utf8')).toMatch(
    /SQLite.*Cannot find module bindings\n$/,
  );
});

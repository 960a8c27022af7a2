import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { app } from 'electron';
import { expect, it, onTestFinished, vi } from 'vitest';
import { keepOwnData } from './ownData.ts';

vi.mock('electron', () => import('../../../scripts/playedElectron/electron.ts'));

it.each([
  { case: 'of a packaged program', isPackaged: true, folders: [], name: 'Workmosaic' },
  { case: 'beside a packaged program', isPackaged: false, folders: ['Workmosaic'], name: 'Workmosaic Dev' },
  {
    case: 'of a program that recorded from the project before',
    isPackaged: false,
    folders: ['Workmosaic/backend'],
    name: 'Workmosaic',
  },
  {
    case: 'that is its own already',
    isPackaged: false,
    folders: ['Workmosaic/backend', 'Workmosaic Dev'],
    name: 'Workmosaic Dev',
  },
])('keeps the data $case in "$name"', ({ isPackaged, folders, name }) => {
  const appData = mkdtempSync(join(tmpdir(), 'own-'));
  onTestFinished(() => rmSync(appData, { recursive: true }));
  for (const each of folders) mkdirSync(join(appData, each), { recursive: true });
  Object.assign(app, { isPackaged, name: 'Workmosaic' });
  app.setPath('appData', appData);
  mkdirSync(join(appData, 'Workmosaic'), { recursive: true });
  app.setPath('userData', join(appData, 'Workmosaic'));
  keepOwnData();
  expect([app.name, app.getPath('userData')]).toEqual([name, join(appData, name)]);
});

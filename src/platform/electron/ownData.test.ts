import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { app } from 'electron';
import { expect, it, onTestFinished, vi } from 'vitest';
import { keepOwnData } from './ownData.ts';

vi.mock('electron', () => import('../../../scripts/playedElectron/electron.ts'));

const PACKAGED = 'Workmosaic/blocking.log';
const FROM_PROJECT = 'Workmosaic/backend';

it.each([
  { case: 'of a packaged program', isPackaged: true, there: [PACKAGED], name: 'Workmosaic' },
  { case: 'beside a packaged program', there: [PACKAGED], name: 'Workmosaic Dev' },
  { case: 'that was recorded from the project before', there: [PACKAGED, FROM_PROJECT], name: 'Workmosaic' },
  { case: 'that may be its own', hasLocalBackend: false, there: [PACKAGED], name: 'Workmosaic' },
  { case: 'of a first start', hasLocalBackend: false, there: [], name: 'Workmosaic Dev' },
  { case: 'of a later start', there: [FROM_PROJECT, 'Workmosaic Dev'], name: 'Workmosaic Dev' },
])('keeps the data $case in "$name"', ({ isPackaged = false, hasLocalBackend = true, there, name }) => {
  const appData = mkdtempSync(join(tmpdir(), 'own-'));
  onTestFinished(() => rmSync(appData, { recursive: true }));
  // The shell makes the folder by itself.
  for (const each of ['Workmosaic', ...there]) mkdirSync(join(appData, each), { recursive: true });
  Object.assign(app, { isPackaged, name: 'Workmosaic' });
  app.setPath('appData', appData);
  app.setPath('userData', join(appData, 'Workmosaic'));
  keepOwnData({ hasLocalBackend });
  expect([app.name, app.getPath('userData')]).toEqual([name, join(appData, name)]);
});

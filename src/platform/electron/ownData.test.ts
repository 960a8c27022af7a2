import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { app } from 'electron';
import { expect, it, onTestFinished, vi } from 'vitest';
import { keepOwnData } from './ownData.ts';

vi.mock('electron', () => import('../../../scripts/playedElectron/electron.ts'));

const LOCAL = 'Workmosaic/backend/accounts';
const LOG = 'Workmosaic/blocking.log';
const STARTED = '[2026-03-02T08:00:00.000Z] Backend initialized successfully\n';
const AT_LOGIN = `${STARTED}[2026-03-02T08:00:01.000Z] [AGENT] status=enabled\n`;

it.each([
  { case: 'of a packaged program', isPackaged: true, files: { [LOG]: AT_LOGIN }, name: 'Workmosaic' },
  { case: 'beside a packaged program', files: { [LOG]: AT_LOGIN }, name: 'Workmosaic Dev' },
  { case: 'that was recorded from the project', files: { [LOG]: AT_LOGIN, [LOCAL]: '' }, name: 'Workmosaic' },
  { case: 'of a first start', isHosted: true, files: {}, name: 'Workmosaic Dev' },
  {
    case: 'beside a packaged program with the same backend',
    isHosted: true,
    files: { [LOG]: AT_LOGIN },
    name: 'Workmosaic Dev',
  },
  {
    case: 'that was recorded from the project with a hosted backend',
    isHosted: true,
    files: { [LOG]: STARTED },
    name: 'Workmosaic',
  },
  { case: 'of a later start', files: { [LOCAL]: '', 'Workmosaic Dev/any': '' }, name: 'Workmosaic Dev' },
])('keeps the data $case in "$name"', ({ isPackaged = false, isHosted = false, files, name }) => {
  const appData = mkdtempSync(join(tmpdir(), 'own-'));
  onTestFinished(() => rmSync(appData, { recursive: true }));
  // The shell makes the folder by itself.
  mkdirSync(join(appData, 'Workmosaic'));
  for (const [file, text] of Object.entries(files)) {
    mkdirSync(dirname(join(appData, file)), { recursive: true });
    writeFileSync(join(appData, file), text);
  }
  Object.assign(app, { isPackaged, name: 'Workmosaic' });
  app.setPath('appData', appData);
  app.setPath('userData', join(appData, 'Workmosaic'));
  keepOwnData({ hasLocalBackend: !isHosted });
  expect([app.name, app.getPath('userData')]).toEqual([name, join(appData, name)]);
});

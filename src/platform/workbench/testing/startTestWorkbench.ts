import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildPageScript } from '../../../../scripts/build.ts';
import { removeFolder } from '../../../../scripts/tools/removeFolder.ts';
import { createWorkbench, type Workbench, type WorkbenchOptions } from '../index.ts';

const PAGE = `<!doctype html><head><title>Test</title></head><p>A page</p>
  <script>const asked = desktopAPI.invoke('test:name').catch(() => null)</script>`;

/** A workbench in a folder of its own, with a page that has nothing but its bridge. */
export async function startTestWorkbench(options: Partial<WorkbenchOptions> = {}) {
  const dataFolder = options.dataFolder ?? mkdtempSync(join(tmpdir(), 'workbench-'));
  const pagesFolder = join(dataFolder, 'pages');
  mkdirSync(pagesFolder, { recursive: true });
  writeFileSync(join(pagesFolder, 'index.html'), PAGE);
  await buildPageScript('src/platform/workbench/pageBridge.ts', 'bridge.js', 'iife', dataFolder);
  const workbench: Workbench = await createWorkbench({
    os: 'darwin',
    version: '1.2.3',
    dataFolder,
    programFolder: dataFolder,
    pagesFolder,
    controlFolder: pagesFolder,
    bridgeScript: readFileSync(join(dataFolder, 'bridge.js'), 'utf8'),
    argv: [],
    headless: true,
    ...options,
  });
  return {
    workbench,
    dataFolder,
    async stop() {
      await workbench.close();
      await removeFolder(dataFolder);
    },
  };
}

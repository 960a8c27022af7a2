import { readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { OsName } from '../platform/platform.ts';
import { createWorkbench } from '../platform/workbench/index.ts';
import { getDesktopRoot } from '../utils/paths.ts';
import { isBackgroundLaunch } from './launchMode.ts';

/** Starts the program on the workbench: in a Chromium, with a scripted desktop around it. */
const root = getDesktopRoot();
const playable: readonly string[] = ['darwin', 'win32', 'linux'] satisfies OsName[];
const asked = process.env.WORKBENCH_OS ?? 'darwin';
if (!playable.includes(asked)) {
  console.error(`WORKBENCH_OS names the system to play: ${playable.join(', ')}. It is "${asked}".`);
  process.exit(1);
}

const dataFolder = resolve(process.env.WORKBENCH_DATA ?? join(root, '.data', 'workbench'));
const workbench = await createWorkbench({
  os: asked as OsName,
  version: (JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')) as { version: string }).version,
  dataFolder,
  programFolder: root,
  pagesFolder: join(root, 'dist'),
  bridgeScript: readFileSync(join(root, 'dist-main', 'workbenchBridge.js'), 'utf8'),
  controlFolder: join(root, 'dist-control'),
  expectWindow: !isBackgroundLaunch(process.argv, false),
}).catch((error: Error) => {
  console.error(error.message);
  process.exit(1);
});
// Loaded while the browser comes up: each takes its time.
const [{ startWorkmosaic }, { startLocalBackend }] = await Promise.all([
  import('./start.ts'),
  import('./localBackend.ts'),
]);
const program = startWorkmosaic(workbench.platform, {
  startBackend: () => startLocalBackend(join(dataFolder, 'backend')),
});
if (program) workbench.attachTerminal();

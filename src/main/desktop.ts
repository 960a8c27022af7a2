import { join } from 'node:path';
import { LOCAL_BACKEND_URL } from '@workmosaic/shared';
import { createElectronPlatform } from '../platform/electron/index.ts';
import { appConfig, pageValues, updateFeedUrl } from '../utils/appConfig.ts';
import { getBridgeScriptPath, getDesktopRoot, getIndexHtmlPath } from '../utils/paths.ts';
import { startLocalBackend } from './localBackend.ts';
import { startWorkmosaic } from './start.ts';

/** Starts the program in its desktop shell. */
const platform = await createElectronPlatform({
  programFolder: getDesktopRoot(),
  pages: { index: getIndexHtmlPath(), preload: getBridgeScriptPath(), values: pageValues },
  updateFeedUrl: updateFeedUrl(),
  hasLocalBackend: appConfig.supabaseUrl === LOCAL_BACKEND_URL,
});
const { packaged, paths } = platform.app;
startWorkmosaic(platform, {
  startBackend: packaged ? undefined : () => startLocalBackend(join(paths.userData, 'backend')),
});

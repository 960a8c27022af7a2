import { existsSync, readdirSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { orElse } from '@workmosaic/shared';
import type { AddonFolder, NativeAddons } from '../platform.ts';
import { createPolledFocusListener } from './polledFocusListener.ts';

const require = createRequire(import.meta.url);
const WITHOUT_PROMPTS = { accessibilityPermission: false, screenRecordingPermission: false };

/** Without its build, the package answers as if no window were in front. */
function hasWindowsBuild(): boolean {
  const build = new RegExp(`-win32-\\w+-${process.arch}\\b.*\\.node$`);
  const builds = () => join(dirname(require.resolve('get-windows')), 'lib', 'binding');
  return orElse(
    () => readdirSync(builds(), { recursive: true }).some((file) => build.test(`${file}`)),
    false,
  );
}

/** The add-ons' builds below the program's resources. Whoever loads one hears why it cannot be loaded. */
export async function createNativeAddons(resources: string): Promise<NativeAddons> {
  const isMac = process.platform === 'darwin';
  // The package starts a program by its path in the archive. Electron starts the copy beside it only once CommonJS has
  // asked for this module.
  require('node:child_process');
  const reader = await import('get-windows').catch((error: Error) => {
    console.error('[DESKTOP] get-windows is missing, so the window in front cannot be read:', error.message);
    return null;
  });
  const isBuilt = isMac || hasWindowsBuild();
  if (reader && !isBuilt)
    console.error('[DESKTOP] get-windows has no build for this computer, so it sees no window in front');
  return {
    load(folder: AddonFolder) {
      const build = join(resources, 'native', folder, 'build', 'Release', `${folder.replace('-', '_')}.node`);
      if (existsSync(build)) return require(build);
      if (folder !== 'focus-listener' || !isMac || !reader) return null;
      return createPolledFocusListener(() => reader.activeWindow(WITHOUT_PROMPTS));
    },
    // macOS tells which application comes to the front; a look at its windows would ask for permissions.
    readsActiveWindow: !isMac && reader !== null && isBuilt,
    activeWindowSync: () => (isMac ? null : (reader?.activeWindowSync() ?? null)),
  };
}

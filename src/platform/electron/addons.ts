import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { AddonFolder, NativeAddons } from '../platform.ts';

const require = createRequire(import.meta.url);

/** The add-ons' builds below the program's resources. Whoever loads one hears why it cannot be loaded. */
export async function createNativeAddons(resources: string): Promise<NativeAddons> {
  // macOS tells by itself which application comes to the front; nothing has to look there.
  const reader =
    process.platform === 'darwin'
      ? null
      : await import('get-windows').catch((error: Error) => {
          console.error('[DESKTOP] The window in front cannot be read:', error.message);
          return null;
        });
  return {
    load(folder: AddonFolder) {
      const build = join(resources, 'native', folder, 'build', 'Release', `${folder.replace('-', '_')}.node`);
      return existsSync(build) ? require(build) : null;
    },
    readsActiveWindow: reader !== null,
    activeWindowSync: () => reader?.activeWindowSync() ?? null,
  };
}

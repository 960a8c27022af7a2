import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Settings } from '@workmosaic/shared';
import { onTestFinished } from 'vitest';
import { DesktopSettingsManager, type SettingsManagerOptions } from './desktopSettingsManager.ts';

/** A folder of the test's own, gone when it ends. */
export function testFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'wm-settings-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** A settings manager on a folder of its own; call `initialize` to load what the test put there. */
export function testManager({ folder = testFolder(), ...options }: TestManagerOptions = {}) {
  const paths = { userData: folder, appData: folder, home: folder };
  const manager = new DesktopSettingsManager({
    app: { argv: [], packaged: true, paths },
    env: {},
    cwd: folder,
    ...options,
  });
  const path = join(folder, 'workmosaic-settings.json');
  const stored = (): Settings => JSON.parse(readFileSync(path, 'utf8'));
  return { manager, folder, path, stored };
}

export type TestManagerOptions = Partial<SettingsManagerOptions> & { folder?: string };

/** A signed-in person, as far as the settings look. */
export const signedInAs = (id: string | null) => ({
  ensureValidToken: async () => id !== null,
  getSession: () => (id === null ? null : { user: { id } }),
});

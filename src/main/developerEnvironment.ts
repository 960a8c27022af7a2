import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { config as loadEnvironmentFile } from 'dotenv';
import { getDesktopRoot } from '../utils/paths.ts';

/** Takes the settings of a developer's `.env`; what the environment has already stays as it is. */
export function loadDeveloperEnvironment(): void {
  const path = join(getDesktopRoot(), '.env');
  if (!existsSync(path)) return;
  const { error } = loadEnvironmentFile({ path, quiet: true });
  if (error) console.error('[DESKTOP] Failed to load .env:', error.message);
}

import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isRecord, messageOf, parseJson } from '@workmosaic/shared';
import type { AppHost, ShellHost } from '../platform/platform.ts';
import { makerSiteUrl } from '../utils/appConfig.ts';
import { replaceFileSync } from '../utils/atomicFile.ts';
import { findFolderFor } from '../utils/findFolderFor.ts';
import { readStoredFileSync, textIn, UnreadableFile } from '../utils/storedFile.ts';

const FILE_NAME = 'device-id.json';
const PROBE_NAME = '.device-id-write-test';

/** Keys that this version does not know are kept. */
interface DeviceData {
  device_id?: string;
  did_open_install_success?: boolean;
  [key: string]: unknown;
}

export interface DeviceIdNeeds {
  app: Pick<AppHost, 'packaged'> & { paths: Pick<AppHost['paths'], 'userData' | 'appData' | 'home'> };
  shell: Pick<ShellHost, 'openExternal'>;
  cwd?: string;
}

export type DeviceId = ReturnType<typeof createDeviceId>;

/** The identifier of this installation, made at its first start and kept for good. */
export function createDeviceId({ app, shell, cwd = process.cwd() }: DeviceIdNeeds) {
  const candidates = [
    app.paths.userData,
    app.paths.appData,
    join(app.paths.home, '.workmosaic'),
    join(cwd, 'data'),
  ];
  let path: string | null = null;
  let data: DeviceData | null = null;
  let deviceId: string | null = null;

  const filePath = (): string => {
    if (path) return path;
    const folder = findFolderFor(FILE_NAME, candidates, PROBE_NAME);
    if (!folder) throw new Error('Cannot find writable directory for device ID storage');
    path = join(folder, FILE_NAME);
    return path;
  };

  /** Fails while the file is there and can't be read: without its content the device would get another identifier. */
  const load = (): DeviceData => {
    if (data) return data;
    const stored = readStoredFileSync(filePath());
    data = parseObject(stored ? textIn(stored) : undefined);
    return data;
  };

  const save = (changed: DeviceData): void => {
    try {
      mkdirSync(dirname(filePath()), { recursive: true });
      replaceFileSync(filePath(), JSON.stringify(changed, null, 2));
      data = changed;
    } catch (error) {
      console.error('[device_id] Error saving data:', messageOf(error));
      throw error;
    }
  };

  /** Makes the identifier when this installation has none yet; fails when it can't be kept. */
  const initDeviceId = (): string => {
    if (deviceId) return deviceId;
    const stored = load().device_id;
    if (stored) {
      console.log('[device_id] Loaded existing device ID');
      deviceId = stored;
    } else {
      const created = randomUUID();
      save({ ...load(), device_id: created });
      console.log('[device_id] Generated new device ID');
      deviceId = created;
    }
    if (!app.packaged) console.log('[device_id]', deviceId);
    return deviceId;
  };

  /** Null while the device's file is there but can't be read. */
  const getDeviceId = (): string | null => {
    try {
      return initDeviceId();
    } catch (error) {
      if (!(error instanceof UnreadableFile)) throw error;
      console.error('[device_id] Error loading data:', messageOf(error));
      return null;
    }
  };

  const getDidOpenInstallSuccess = (): boolean => load().did_open_install_success === true;
  const setDidOpenInstallSuccess = (): void => save({ ...load(), did_open_install_success: true });

  return {
    initDeviceId,
    getDeviceId,
    getDidOpenInstallSuccess,
    setDidOpenInstallSuccess,

    /** Welcomes a new installation on the maker's site, once. Never fails. */
    openInstallSuccessOnce(): void {
      try {
        const site = makerSiteUrl();
        if (!site || getDidOpenInstallSuccess()) return;
        const url = `${site}/install-success?device_id=${encodeURIComponent(initDeviceId())}`;
        shell.openExternal(url).catch(installPageFailed);
        // Noted without waiting for the browser: a page that fails to open is not worth a second interruption.
        setDidOpenInstallSuccess();
        if (!app.packaged) console.log('[install-success] Opened', url);
      } catch (error) {
        installPageFailed(error);
      }
    },
  };
}

function installPageFailed(error: unknown): void {
  console.error('[install-success] Error opening install success page:', messageOf(error));
}

/** The file's content; an empty object where there is no file yet, or a damaged one. */
function parseObject(text = '{}'): DeviceData {
  const parsed = parseJson(text);
  return isRecord(parsed) ? (parsed as DeviceData) : {};
}

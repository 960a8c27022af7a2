import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { isPrivate } from '../utils/testing/isPrivate.ts';
import { createDeviceId } from './deviceId.ts';

beforeEach(() => {
  vi.stubEnv('MAKER_SITE_URL', 'https://maker.example');
});

function aDevice() {
  const home = mkdtempSync(join(tmpdir(), 'wm-device-'));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const opened: string[] = [];
  const start = (userData = join(home, 'data')) =>
    createDeviceId({
      app: { packaged: true, paths: { userData, appData: join(home, 'root'), home } },
      shell: { openExternal: async (url) => void opened.push(url) },
      cwd: home,
    });
  return { home, opened, start, file: join(home, 'data', 'device-id.json') };
}

it('names the device once and for all, and welcomes it once', () => {
  const { opened, start, file } = aDevice();
  const first = start();
  const id = first.getDeviceId();
  expect(id).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
  first.openInstallSuccessOnce();

  const second = start();
  second.openInstallSuccessOnce();
  expect(second.initDeviceId()).toBe(id);
  expect(opened).toEqual([`https://maker.example/install-success?device_id=${id}`]);
  expect(readFileSync(file, 'utf8')).toBe(
    `{\n  "device_id": "${id}",\n  "did_open_install_success": true\n}`,
  );
  expect(isPrivate(file)).toBe(true);
});

it('keeps what a newer version wrote, and starts anew from a damaged file', () => {
  const { start, file } = aDevice();
  start().initDeviceId();
  writeFileSync(file, '{"device_id":"kept","color":"blue"}');
  start().openInstallSuccessOnce();
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
    device_id: 'kept',
    color: 'blue',
    did_open_install_success: true,
  });
  writeFileSync(file, '[]');
  expect(start().getDeviceId()).toHaveLength(36);
});

it('keeps an identifier that can’t be read for a while', () => {
  const { start, file } = aDevice();
  const id = start().initDeviceId();
  // A folder of that name stands for a file that something else holds.
  renameSync(file, `${file}.held`);
  mkdirSync(file);
  const device = start();
  device.openInstallSuccessOnce();
  expect(device.getDeviceId()).toBeNull();
  rmdirSync(file);
  renameSync(`${file}.held`, file);
  expect(device.getDeviceId()).toBe(id);
});

it('takes the next folder when the first can’t be written to', () => {
  const { home, start } = aDevice();
  writeFileSync(join(home, 'file'), '');
  start(join(home, 'file', 'below')).initDeviceId();
  expect(readdirSync(join(home, 'root'))).toEqual(['device-id.json']);
});

import { expect, it, vi } from 'vitest';
import { deriveWindowsAppName, openWinApp, packagedAppIdOf } from './winAppNames.ts';

const HOST = 'C:\\Windows\\System32\\ApplicationFrameHost.exe';

it.each([
  [{ path: HOST, processName: 'ApplicationFrameHost', title: 'Calculator' }, 'Calculator'],
  [{ path: 'C:\\Tools\\Foo.EXE', title: 'x - Bar' }, 'Foo'],
  [{ path: 'C:\\Tools\\', processName: ' Code.exe ' }, 'Code'],
  [{ title: 'photo.jpg - Photos' }, 'Photos'],
  [{ title: 'Doc - Word | Extra' }, 'Word | Extra'],
  [{ title: 'A | B - C' }, 'C'],
  [{ title: 'Page | Notion' }, 'Notion'],
  [{ title: 'Report - ' }, 'Report -'],
  [{ title: 'UNTITLED' }, 'Unknown'],
  [{ title: 'x'.repeat(49) }, 'x'.repeat(49)],
  [{ title: 'x'.repeat(50) }, 'Unknown'],
  [null, 'Unknown'],
])('names the window %j %s', (window, name) => {
  expect(deriveWindowsAppName(window)).toBe(name);
});

const ROOT = 'C:\\Program Files\\WindowsApps\\Vendor.Notes_1.2.0.0_x64__abcdefgh12345\\';
const MANIFEST = `<Applications><Application Id="Helper" Executable="helper.exe"/>
  <Application Id='App.Main' Executable='bin/Notes.EXE' EntryPoint="x"></Application></Applications>`;

it('finds the id of the packaged application that owns an executable', () => {
  const read = vi.fn(() => MANIFEST);
  expect(packagedAppIdOf(`${ROOT}Bin\\notes.exe`, read)).toBe('Vendor.Notes_abcdefgh12345!App.Main');
  expect(read).toHaveBeenCalledWith(`${ROOT}AppxManifest.xml`);
  expect(packagedAppIdOf(`${ROOT}other.exe`, read)).toBeNull();
});

it.each([
  ['an id that could leave its argument', `${ROOT}a.exe`, '<Application Id="1 App" Executable="a.exe">'],
  ['a folder with six fields', `${ROOT.replace('x64__', 'x64_a_b_')}a.exe`, MANIFEST],
  ['a publisher in capitals', `${ROOT.replace('abc', 'ABC')}helper.exe`, MANIFEST],
  ['a package name of two characters', `${ROOT.replace('Vendor.Notes', 'ab')}helper.exe`, MANIFEST],
])('refuses %s', (_case, path, manifest) => {
  expect(packagedAppIdOf(path, () => manifest)).toBeNull();
});

it('never opens a packaged application by its path, nor a program that is gone', async () => {
  const openPath = vi.fn(async () => '');
  const launchAppId = vi.fn(async () => true);
  const open = (path: string, appId: string | null, exists = true) =>
    openWinApp(path, { openPath, launchAppId, appIdOf: () => appId, exists: () => exists });

  expect(await open(`${ROOT}a.exe`, null)).toBe(false);
  expect(await open(`${ROOT}a.exe`, 'some!id')).toBe(true);
  expect(await open('C:\\gone.exe', null, false)).toBe(false);
  expect(openPath).not.toHaveBeenCalled();
  expect(await open('C:\\there.exe', null)).toBe(true);
  openPath.mockResolvedValue('no application');
  expect(await open('C:\\there.exe', null)).toBe(false);
});

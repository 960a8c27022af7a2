import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { OsName } from '../../platform/platform.ts';
import { createInstaller } from '../../platform/workbench/installedApplications.ts';
import { playedHome } from '../../platform/workbench/playedHome.ts';

/** The names of each start are learned anew, as by a process of its own. */
async function start(os: OsName, folder: string) {
  vi.resetModules();
  const { LearnedAppNames } = await import('./learnedAppNames.ts');
  const { isSameApp } = await import('./appNames.ts');
  const { env } = playedHome(os, join(folder, 'home'));
  return { isSameApp, appNames: new LearnedAppNames({ os, userDataDir: folder, env }) };
}

function aFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'names-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

it.each<[os: OsName, appName: string, same: string[], others: string[]]>([
  ['win32', 'fstudio', ['Foo Studio', 'FW Desktop'], ['Foo', 'Slack', 'Foo Works']],
  ['win32', 'LeagueClientUx', ['League of Legends'], ['Riot Client', 'RiotClientServices']],
  ['win32', 'Discord', ['Discord'], ['Update']],
  ['darwin', 'Notizen', ['Notes'], ['Note']],
  ['darwin', '\u200eWhatsApp', ['WhatsApp'], ['What']],
])(
  'learns on %s what else "%s" is called, and knows it after a restart',
  async (os, appName, same, others) => {
    const folder = aFolder();
    const install = createInstaller(os, join(folder, 'home'));
    const path = install(appName);
    const first = await start(os, folder);
    first.appNames.see({ appName, path, ...(appName === 'fstudio' && { description: 'FW Desktop' }) });
    for (const { isSameApp } of [first, await start(os, folder)])
      expect([...same, ...others].filter((name) => isSameApp(name, appName))).toEqual(same);
  },
);

it.each<[path: string, same: string[], others: string[]]>([
  ['C:\\Games\\World of Sheep\\_retail_\\Wos.exe', ['World of Sheep'], ['Games']],
  ['C:\\Games\\Meadow\\Meadow Server.exe', ['Meadow Server'], ['Meadow']],
  ['C:\\Windows\\System32\\ApplicationFrameHost.exe', [], ['System32', 'Windows']],
  ['C:\\Code\\release\\wizard.exe', [], ['Visual Studio Code']],
  ['C:\\Games\\Meadow\\Game.exe', ['Game'], ['Meadow']],
  ['D:\\Downloads\\Slack\\setup.exe', [], ['Slack']],
])('takes the folder of %s for a name only where it means the program', async (path, same, others) => {
  const folder = aFolder();
  createInstaller('win32', join(folder, 'home'))('Slack');
  const { appNames, isSameApp } = await start('win32', folder);
  const appName = path.split('\\').at(-1)!.replace('.exe', '');
  appNames.see({ appName, path });
  expect([...same, ...others].filter((name) => isSameApp(name, appName))).toEqual(same);
});

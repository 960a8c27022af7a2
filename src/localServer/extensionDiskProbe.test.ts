import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it } from 'vitest';
import { testFolder } from '../settings/testing/testManager.ts';
import { probeExtensionDisk } from './extensionDiskProbe.ts';
import { CHROMIUM_EXTENSION_IDS, FIREFOX_EXTENSION_ID } from './publishedExtensions.ts';

const [STORE_ID, EDGE_ID] = CHROMIUM_EXTENSION_IDS;
const extension = (id: string, entry: object) => ({ extensions: { settings: { [id]: entry } } });
const addons = (fields: object) => ({ addons: [{ id: FIREFOX_EXTENSION_ID, ...fields }] });

/** Looks at a home folder with these files, on Linux unless told otherwise. A null stands for a folder. */
function probe(files: Record<string, object | string | null>, platform = 'linux') {
  const homedir = testFolder();
  for (const [path, content] of Object.entries(files)) {
    const full = join(homedir, path);
    mkdirSync(content === null ? full : dirname(full), { recursive: true });
    if (content === null) continue;
    const text = typeof content === 'string' ? content : JSON.stringify(content);
    writeFileSync(full, text.replace('HOME', homedir));
  }
  return probeExtensionDisk({ platform, homedir, env: {} });
}

const CHROME = '.config/google-chrome';
const FIREFOX = '.mozilla/firefox';

it.each<[string, Record<string, object | string | null>, object]>([
  ['no browser', {}, {}],
  ['a browser without profiles', { [CHROME]: null }, {}],
  [
    'the extension in one of two profiles',
    {
      [`${CHROME}/Default/Secure Preferences`]: extension(STORE_ID, { disable_reasons: [] }),
      [`${CHROME}/Profile 1/Preferences`]: extension(STORE_ID, { disable_reasons: [1] }),
    },
    { 'Google Chrome': { installed: true, enabled: true } },
  ],
  [
    'the extension switched off, as the protected settings say',
    {
      [`${CHROME}/Default/Preferences`]: extension(STORE_ID, { state: 1 }),
      [`${CHROME}/Default/Secure Preferences`]: extension(STORE_ID, { state: 0 }),
    },
    { 'Google Chrome': { installed: true, enabled: false } },
  ],
  [
    'a named profile with the build of another store',
    {
      [`${CHROME}/Local State`]: { profile: { info_cache: { Work: {}, Gone: {} } } },
      [`${CHROME}/Work/Preferences`]: extension(EDGE_ID, { disable_reasons: 0 }),
    },
    { 'Google Chrome': { installed: true, enabled: true } },
  ],
  [
    'only the folder of the extension',
    { [`${CHROME}/Default/Extensions/${STORE_ID}`]: null },
    { 'Google Chrome': { installed: true, enabled: null } },
  ],
  [
    'damaged files',
    { [`${CHROME}/Default/Preferences`]: '{"extensions":', [`${CHROME}/Local State`]: '[]' },
    { 'Google Chrome': { installed: false, enabled: null } },
  ],
  [
    'a data folder that is itself the profile',
    { '.config/opera/Preferences': extension(STORE_ID, {}) },
    { Opera: { installed: true, enabled: true } },
  ],
  [
    'Firefox profiles here and elsewhere',
    {
      [`${FIREFOX}/profiles.ini`]:
        '[Profile0]\r\nPath=a.default\r\n[Profile1]\nIsRelative=0\nPath=HOME/elsewhere\n',
      [`${FIREFOX}/a.default/extensions.json`]: addons({ active: false, userDisabled: true }),
      'elsewhere/extensions.json': addons({ active: true }),
    },
    { Firefox: { installed: true, enabled: true } },
  ],
  [
    'Firefox without the extension',
    { [`${FIREFOX}/Profiles/b/extensions.json`]: { addons: [{ id: 'other' }] } },
    { Firefox: { installed: false, enabled: null } },
  ],
])('finds %s', (_, files, status) => expect(probe(files)).toEqual(status));

it('knows where each system keeps the profiles', () => {
  const preferences = extension(STORE_ID, { state: 1 });
  const found = { installed: true, enabled: true };
  const support = 'Library/Application Support';
  expect(
    probe(
      {
        [`${support}/Arc/User Data/Default/Preferences`]: preferences,
        [`${support}/Firefox/Profiles/a`]: null,
      },
      'darwin',
    ),
  ).toEqual({ Arc: found, Firefox: { installed: false, enabled: null } });
  expect(
    probe(
      {
        'AppData/Local/Google/Chrome/User Data/Default/Preferences': preferences,
        'AppData/Roaming/Opera Software/Opera GX Stable/Preferences': preferences,
      },
      'win32',
    ),
  ).toEqual({ 'Google Chrome': found, Opera: found });
});

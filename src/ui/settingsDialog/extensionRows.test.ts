import { expect, it } from 'vitest';
import { type BrowserReports, extensionRows } from './extensionRows.ts';

const record = (name: string, more = {}) => ({
  id: name,
  name,
  install_link: 'https://store.example',
  supports_profiles: true,
  ...more,
});
const live = (browser: string, hasAllSitesAccess = true) => ({
  socketId: browser,
  browser,
  connectedAt: 0,
  permissions: { hasAllSitesAccess },
});
const onDisk = (installed: boolean, enabled: boolean | null) => ({
  diskStatus: { Chrome: { installed, enabled } },
});

const rowsOf = (reports: Partial<BrowserReports>) =>
  extensionRows({
    records: [record('Google Chrome')],
    installed: ['Google Chrome'],
    connected: [],
    detected: [],
    unclaimed: [],
    diskStatus: {},
    ...reports,
  }).map(({ displayName, variant, label, action }) => [displayName, variant, label, action].join(' | '));

const twice = [live('Chrome'), live('Chrome')];

it.each<[string, Partial<BrowserReports>]>([
  ['connected | Connected · 2 profiles | ', { connected: twice }],
  [
    'connected | Connected | ',
    { connected: twice, records: [record('Chrome', { supports_profiles: false })] },
  ],
  ['partial | 1 of 2+ profiles | install', { connected: [live('Chrome')], unclaimed: ['Chrome'] }],
  ['warning | Not installed | install', onDisk(false, null)],
  ['warning | Disabled | ', onDisk(true, false)],
  ['connected | Connected | ', onDisk(true, true)],
  ['warning | Not connected | install', { ...onDisk(true, true), detected: ['Google Chrome'] }],
  ['warning | Not connected | ', { records: [record('Chrome', { install_link: 'file:///store' })] }],
])('tells "%s"', (row, reports) => expect(rowsOf(reports)).toEqual([`Google Chrome | ${row}`]));

it('lists each browser on this computer once, in the order of the catalogue', () => {
  const records = ['Safari', 'Firefox', 'chrome', 'Google Chrome', 'arc BROWSER'].map((name) => record(name));
  expect(rowsOf({ records, connected: [live('Safari', false)], detected: ['Arc'] })).toEqual([
    'Safari | partial | Permissions needed | safari',
    'Google Chrome | warning | Not connected | install',
    'Arc Browser | warning | Not connected | install',
  ]);
});

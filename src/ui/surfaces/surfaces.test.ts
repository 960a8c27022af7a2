import { expect, it } from 'vitest';
import {
  appDisplayName,
  blockStyle,
  CATEGORY_COLORS,
  categorizeSurface,
  categoryLabelOf,
  formatSeconds,
  hashColor,
  hostFromUrl,
  spanSurfaceKey,
  surfaceColor,
} from './index.ts';

it.each([
  ['app:Slack', 'comms'],
  ['app:zoom.us', 'comms'],
  ['app:OUTLOOK', 'comms'],
  ['app:Visual Studio Code', 'code'],
  [' APP:slack ', 'comms'],
  ['app:Adobe Photoshop 2026', 'design'],
  ['app:Sublime Text 4', undefined],
  ['www.github.com', 'code'],
  ['developer.apple.com', 'code'],
  ['mynotionpages.org', 'docs'],
  ['outlook.office.com', 'comms'],
  ['www.office.com', 'docs'],
  ['backoffice.com', undefined],
  ['x.com', 'social'],
  ['netflix.com', 'media'],
  ['sphinx.com', undefined],
])('files %j under %s', (surface, category) => expect(categorizeSurface(surface)).toBe(category));

it('gives what no table knows a colour of its own, the same everywhere', () => {
  expect(hashColor('')).toBe('#546e7a');
  expect([surfaceColor('app:Blender'), categoryLabelOf('app:Blender')]).toEqual([
    hashColor('app:Blender'),
    'Other',
  ]);
});

it.each([
  {
    case: 'the person’s own',
    block: { title: 'Gym', surfaces: ['app:Slack'], is_user: true },
    color: 'planned',
  },
  { case: 'one titled so', block: { title: 'Mixed', surfaces: ['app:Slack'] }, color: 'mixed' },
  {
    case: 'the first known surface',
    block: { title: 'A', surfaces: ['app:Foo', 'figma.com'] },
    color: 'design',
  },
  { case: 'an office application', block: { title: 'Budget', surfaces: ['app:EXCEL'] }, color: 'docs' },
  { case: 'no known surface', block: { title: 'Sanding', surfaces: ['app:Sander'] }, color: 'other' },
] as const)('colours a block by $case', ({ block, color }) => {
  expect(blockStyle(block)).toBe(CATEGORY_COLORS[color]);
});

it.each([
  [0, '0s'],
  [59.4, '59s'],
  [59.6, '1m'],
  [90, '2m'],
  [3569, '59m'],
  [3570, '1h 0m'],
  [5400, '1h 30m'],
  [-5, '0s'],
])('writes %d seconds as %s', (seconds, text) => expect(formatSeconds(seconds)).toBe(text));

it.each([
  ['https://www.Example.com/a', 'example.com'],
  ['example.com/a?b', 'example.com'],
  ['HTTP://example.com', 'example.com'],
  ['', null],
  ['not a host', null],
])('reads the host of %j', (text, host) => expect(hostFromUrl(text)).toBe(host));

it('names applications as people know them', () => {
  expect(['MSEdge', 'slack', 'iTerm2', 'zoom.us'].map(appDisplayName)).toEqual([
    'Microsoft Edge',
    'Slack',
    'iTerm2',
    'Zoom',
  ]);
});

it.each([
  [{ surface_type: 'app', surface_identity: 'app:Code#agent:1', app: 'Code' }, 'app:Code'],
  [{ surface_type: 'web', surface_identity: 'https://www.example.com/a', app: 'Arc' }, 'example.com'],
  [{ surface_type: 'web', surface_identity: 'www.example.com/a', app: 'Arc' }, 'example.com'],
  [{ surface_type: 'web', surface_identity: '', app: 'Arc' }, 'Arc'],
  [{ surface_type: 'web', surface_identity: '', app: '' }, 'web'],
] as const)('finds the surface of %j', (span, key) => expect(spanSurfaceKey(span)).toBe(key));

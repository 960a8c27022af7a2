import { describe, expect, it } from 'vitest';
import { checkLayers } from './checkLayers.ts';

const declared = (...names: string[]) => Object.fromEntries(names.map((name) => [name, '^1.0.0']));
const manifest = {
  dependencies: declared('better-sqlite3', 'express', 'react-dom', 'zod', '@modelcontextprotocol/sdk'),
  devDependencies: declared('electron', 'playwright-core', 'vitest'),
};

const DOOR = '/** What the folder owns. */\n';
const house = Object.fromEntries(
  ['auth', 'commands', 'settings', 'stats', 'ui/home', 'ui/kit', 'ui/state'].map((folder) => [
    `src/${folder}/index.ts`,
    DOOR,
  ]),
);
const check = (sources: Record<string, string>) => checkLayers({ ...house, ...sources }, manifest);

const PAGE = 'src/ui/home/Home.tsx';
const FEATURE = 'src/stats/store.ts';
const CONTROL_PAGE = 'src/platform/workbench/control/page/Page.tsx';

describe('the layer check', () => {
  it.each([
    "import { a } from 'TARGET';",
    "import 'TARGET';",
    "import type { A } from 'TARGET';",
    "export { a } from 'TARGET';",
    "export type * from 'TARGET';",
    "import a = require('TARGET');",
    "type A = import('TARGET').A;",
    "const page = () => <a onClick={() => import('TARGET')} />;",
    'await import(`TARGET`);',
    "require('TARGET');",
    "createRequire(import.meta.url)('TARGET');",
    "const read = () => load('TARGET'); const load = module.createRequire(import.meta.url);",
    "import.meta.glob(['TARGET', '!../main/quit.ts']);",
    "new Worker(new URL('TARGET', import.meta.url));",
  ])('finds the import in %s', (line) => {
    const text = `// Größe: one line down\n${line.replace('TARGET', '../main/start.ts')}`;
    expect(check({ 'src/stats/a.tsx': text })).toEqual([
      expect.stringContaining("src/stats/a.tsx:2 imports '../main/start.ts': nobody imports main/"),
    ]);
  });

  it.each([
    [PAGE, "import Database from 'better-sqlite3'", 'pages run in a browser'],
    [PAGE, "import 'fs'", 'pages run in a browser'],
    [PAGE, "import 'node:fs/promises'", 'pages run in a browser'],
    [PAGE, "process.getBuiltinModule('fs')", 'pages run in a browser'],
    [PAGE, "import 'electron'", 'desktopAPI'],
    [PAGE, "import '../../main/start.ts'", 'nobody imports main/'],
    [PAGE, "await import('../../stats/taskEventStore.ts')", 'pages use only the bridge'],
    [PAGE, "import type { A } from '../../utils/paths.ts'", 'pages use only the bridge'],
    [PAGE, "import '../kit/Button.tsx'", 'import from src/ui/kit/index.ts'],
    [PAGE, "import '../entry.tsx'", 'the top of a page'],
    [PAGE, "import.meta.glob('../*/index.ts')", 'reading cannot follow'],
    ['src/ui/desktopApi.ts', "import './kit/index.ts'", 'stand below its folders'],
    [CONTROL_PAGE, "import '../../../../ui/state/index.ts'", 'the control page uses src/ui/kit'],
    [CONTROL_PAGE, "import { type A } from '../controlState.ts'", 'the types of the workbench'],
    [CONTROL_PAGE, "import 'node:fs'", 'pages run in a browser'],
    [FEATURE, "import { app } from 'electron'", 'only its host knows Electron'],
    [FEATURE, "import type { App } from 'electron/main'", 'only its host knows Electron'],
    [FEATURE, "import './testing/rows.ts'", 'no part of the program'],
    [FEATURE, "import './store.test.ts'", 'no part of the program'],
    [FEATURE, "import '../../days/player/playDay.ts'", 'no part of the program'],
    [FEATURE, "import day from '../../days/ordinary.json'", 'no part of the program'],
    [FEATURE, "import '../../scripts/build.ts'", 'no part of the program'],
    [FEATURE, "import '../../backend/server.ts'", 'call it over HTTP'],
    [FEATURE, "import 'playwright-core'", 'development dependency'],
    [FEATURE, "import 'left-pad'", 'does not declare left-pad'],
    [FEATURE, "import type { A } from '../settings/index.ts'", 'settings/ stands above stats/'],
    [FEATURE, "import '../auth/authManager.ts'", 'import from src/auth/index.ts'],
    [FEATURE, "await import('../auth/authManager.ts')", 'import from src/auth/index.ts'],
    [FEATURE, "import '../../packages/shared/src/messageOf.ts'", 'import it from @workmosaic/shared'],
    [FEATURE, "import '../platform/fake/createFakePlatform.ts'", 'only main/ chooses a host'],
    [FEATURE, "import '../helpers/a.ts'", 'src/helpers is on no floor'],
    [FEATURE, 'await import(name)', 'reading cannot follow'],
    [FEATURE, "import '/src/main/start.ts'", 'reading cannot follow'],
    ['src/commands/a.mjs', "import '../settings'", 'settings/ stands above commands/'],
    ['src/main/a.ts', "import '../ui/kit/index.ts'", 'loads no page'],
    ['src/main/a.ts', "import '../stats/store.ts'", 'import from src/stats/index.ts'],
    ['src/platform/emitter.ts', "import '../utils/paths.ts'", 'utils/ stands above platform/'],
    ['src/platform/workbench/a.ts', "import '../../auth/index.ts'", 'knows no feature'],
    ['src/platform/workbench/a.ts', "import 'electron'", 'only its host knows Electron'],
    ['src/platform/electron/a.ts', "import '../workbench/desk.ts'", 'or other host'],
    ['src/bridge/a.ts', "import type { A } from '../stats/index.ts'", 'declare the type in the bridge'],
    ['src/bridge/a.ts', "import 'node:path'", 'pages load the bridge too'],
    ['packages/shared/src/a.ts', "import 'node:path'", 'uses nothing'],
    ['packages/shared/src/a.ts', "import 'zod'", 'uses nothing'],
    ['packages/shared/src/a.ts', "import '../../../src/bridge/channels.ts'", 'uses nothing'],
    ['backend/a.ts', "import '../src/utils/paths.ts'", 'move common rules to @workmosaic/shared'],
    ['tests/a.test.ts', "import 'left-pad'", 'does not declare left-pad'],
    ['src/helpers/a.ts', '', 'src/helpers: is on no floor'],
    ['src/teams/a.ts', '', 'src/teams: has no door'],
    ['src/teams/index.ts', "export * from './a.ts'", 'opens with a comment'],
    [FEATURE, 'import {', 'cannot be read'],
  ])('refuses in %s: %s', (path, text, advice) => {
    expect(check({ [path]: text })).toEqual([expect.stringContaining(advice)]);
  });

  it.each([
    [PAGE, "import 'react-dom/client'; import '@workmosaic/shared'; import '../../bridge/channels.ts'"],
    [PAGE, "import '../kit/index.ts'; import '../desktopApi.ts'; import '../assets/logo.svg?url'"],
    [PAGE, "await import('../state/Screen.tsx'); import.meta.glob('./images/*.webp')"],
    ['src/ui/entry.tsx', "import './theme.css'; import './home/index.ts'"],
    [CONTROL_PAGE, "import '../../../../ui/kit/index.ts'; import type { A } from '../controlState.ts'"],
    [FEATURE, "import '../auth/index.ts'; import '../utils/paths.ts'; import '../platform/platform.ts'"],
    [FEATURE, "import 'fs'; import '@modelcontextprotocol/sdk/server/mcp.js'; import './deep/inside.ts'"],
    [FEATURE, "import type { Page } from 'playwright-core'"],
    [
      FEATURE,
      "// import 'electron'\nconst a = `\nimport b from 'electron'`; new URL('../..', import.meta.url)",
    ],
    ['src/main/a.ts', "import '../platform/electron/index.ts'; import '../stats/index.ts'"],
    ['src/platform/electron/a.ts', "import 'electron'; import '../../utils/paths.ts'; require(addon)"],
    ['src/platform/fake/a.ts', "import '../workbench/scriptedDesktop.ts'; import '../emitter.ts'"],
    ['src/bridge/a.ts', "import 'zod'; import '@workmosaic/shared'"],
    ['backend/a.ts', "import 'express'; import 'node:http'; import '@workmosaic/shared'"],
    ['src/auth/a.test.ts', "import 'vitest'; import '../stats/store.ts'; import '../main/testing/start.ts'"],
    ['src/ui/testing/a.ts', "import 'node:fs'; import '../kit/Button.tsx'"],
    ['days/player/a.ts', "import '../../src/main/start.ts'; await import(name)"],
  ])('lets pass in %s: %s', (path, text) => {
    expect(check({ [path]: text })).toEqual([]);
  });

  it.each([
    "process.platform === 'win32'",
    'process.env.HOME',
    'const { env } = process',
    'process.kill(1)',
    "import { homedir } from 'node:os'",
    "import os from 'node:os'; os.homedir()",
    "import { spawn } from 'node:child_process'",
    "import '../platform/realTools.ts'",
  ])('keeps a feature from the real computer: %s', (text) => {
    expect(check({ [FEATURE]: text })).toEqual([expect.stringContaining("is the real computer's")]);
  });

  it('names the shortest circle of each knot, with an import for each step', () => {
    const problems = check({
      'src/ui/home/a.ts': "import '../state/index.ts'",
      'src/ui/state/a.ts': "import type { A } from '../kit/index.ts'",
      'src/ui/kit/a.ts': "await import('../home/a.ts')",
      'src/settings/a.ts': "import '../commands/index.ts'",
      'src/commands/a.ts': "import '../stats/index.ts'; import '../auth/index.ts'",
      'src/stats/a.ts': "import '../auth/index.ts'",
      'src/auth/a.ts': "import '../commands/index.ts'",
    });
    expect(problems.map((problem) => problem.replace(/;.*/, '').split('\n'))).toEqual([
      [
        "src/auth/a.ts:1 imports '../commands/index.ts': commands/ stands above auth/ (scripts/layers/floors.ts)",
      ],
      [
        'Folders form a circle: src/commands → src/auth → src/commands',
        "  src/commands/a.ts:1 imports '../auth/index.ts'",
        "  src/auth/a.ts:1 imports '../commands/index.ts'",
      ],
      [
        'Folders form a circle: src/ui/home → src/ui/state → src/ui/kit → src/ui/home',
        "  src/ui/home/a.ts:1 imports '../state/index.ts'",
        "  src/ui/state/a.ts:1 imports '../kit/index.ts'",
        "  src/ui/kit/a.ts:1 imports '../home/a.ts'",
      ],
    ]);
  });
});

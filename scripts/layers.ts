import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, resolve } from 'node:path';

const root = resolve(import.meta.dirname, '..');

/**
 * Which folders a folder may import from, besides itself. Feature folders (everything below `src` that is not
 * listed here) may use each other through their exported names, the shared package, the bridge, the platform's
 * interface and `main/utils`.
 */
const mayImport: Record<string, { allowed: (target: string) => boolean; advice: string }> = {
  'packages/shared': {
    allowed: () => false,
    advice: 'the shared package uses nothing of this program; pass what it needs as an argument',
  },
  'src/bridge': {
    allowed: (target) => target === 'packages/shared',
    advice: 'the bridge holds types and names only; put the code into the feature that owns the channel',
  },
  'src/ui': {
    allowed: (target) => target === 'packages/shared' || target === 'src/bridge',
    advice:
      'pages reach the background process through desktopAPI only; move shared rules to packages/shared',
  },
  'src/platform/workbench/control/page': {
    allowed: (target) => ['packages/shared', 'src/ui', 'src/platform'].includes(target),
    advice: 'the control page is a page like the others and takes its parts from src/ui/kit',
  },
  'src/platform': {
    allowed: (target) => ['packages/shared', 'src/bridge', 'src/utils'].includes(target),
    advice: 'a host maps operations of the computer and knows no feature',
  },
  'src/main': { allowed: () => true, advice: '' },
  backend: {
    allowed: (target) => target === 'packages/shared',
    advice: 'the local backend stands for a service elsewhere; it can share rules, not the program itself',
  },
  scripts: { allowed: () => true, advice: '' },
  tests: { allowed: () => true, advice: '' },
};

const feature = {
  allowed: (target: string) =>
    target === 'src/platform/platform.ts' ||
    (!['src/main', 'src/platform', 'src/ui', 'backend', 'scripts', 'tests'].includes(target) &&
      !target.startsWith('src/platform/')),
  advice:
    'features use shared, bridge, platform/platform.ts, main/utils and each other; hosts and windows are handed in by main/',
};

function folderOf(path: string): string {
  if (path.startsWith('packages/shared')) return 'packages/shared';
  if (path === 'src/platform/platform.ts') return path;
  const controlPage = 'src/platform/workbench/control/page';
  if (path.startsWith(`${controlPage}/`)) return controlPage;
  if (path.startsWith('src/utils/')) return 'src/utils';
  const [first, second] = path.split('/');
  return first === 'src' ? `src/${second}` : first;
}

function* sources(folder: string): Generator<string> {
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    if (entry.name === 'node_modules') continue;
    const path = join(folder, entry.name);
    if (entry.isDirectory()) yield* sources(path);
    else if (/\.tsx?$/.test(entry.name)) yield path;
  }
}

const problems: string[] = [];
for (const top of ['packages', 'src', 'backend']) {
  for (const file of sources(join(root, top))) {
    const from = relative(root, file).replaceAll('\\', '/');
    // Tests, and what stands in a folder for them, may reach for a host of their own.
    if (/\.test\.tsx?$|\/testing\//.test(from)) continue;
    const own = folderOf(from);
    const rule = mayImport[own === 'src/platform/platform.ts' ? 'src/platform' : own] ?? feature;
    for (const [, , specifier] of readFileSync(file, 'utf8').matchAll(
      /^(import|export)\b[^'"]*?from\s*['"]([^'"]+)['"]/gm,
    )) {
      if (own === 'src/ui' && specifier.startsWith('node:')) {
        problems.push(`${from}: imports ${specifier}; pages run in a browser. Ask over desktopAPI instead.`);
      }
      const target = specifier.startsWith('.')
        ? folderOf(relative(root, resolve(dirname(file), specifier)).replaceAll('\\', '/'))
        : specifier === '@workmosaic/shared'
          ? 'packages/shared'
          : undefined;
      if (target === undefined || target === own) continue;
      if (own === 'src/utils' ? feature.allowed(target) : rule.allowed(target)) continue;
      if (own.startsWith('src/platform') && target.startsWith('src/platform')) continue;
      problems.push(`${from}: may not import ${specifier}; ${rule.advice || feature.advice}`);
    }
  }
}

for (const problem of problems) console.error(problem);
if (problems.length > 0) process.exit(1);

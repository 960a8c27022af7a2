import { spawn, spawnSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { BUNDLE_FOLDER } from '../src/mcp/programFiles.ts';
import { buildBackground, buildMcp, buildPageScript, buildPages } from './build.ts';
import { BRIDGE_SCRIPT, writeBridgeLauncher } from './tools/bridgeLauncher.ts';

/**
 * Puts the desktop program together in `dist-desktop`, a folder with packages of its own: the compiled ones there
 * are built for Electron's runtime, and those of the project stay Node's. Then it starts the program, or with
 * `--package` leaves the folder to a packager. `--files` stops before the packages, which need the network.
 */
const root = resolve(import.meta.dirname, '..');
const folder = join(root, 'dist-desktop');
const readJson = (path: string) => JSON.parse(readFileSync(path, 'utf8'));
const versionOf = (name: string): string =>
  readJson(join(root, 'node_modules', name, 'package.json')).version;

async function buildProgram(): Promise<void> {
  const code = join(folder, 'dist-main');
  rmSync(code, { recursive: true, force: true });
  await Promise.all([
    buildPages(),
    buildMcp(),
    buildPageScript('src/platform/electron/preload.ts', 'bridge.cjs', 'cjs', code),
    buildBackground({ desktop: 'src/main/desktop.ts', backend: 'backend/main.ts' }, code),
  ]);
  for (const part of ['dist', BUNDLE_FOLDER, 'favicon', 'native', 'build-values.json']) {
    rmSync(join(folder, part), { recursive: true, force: true });
    if (existsSync(join(root, part))) cpSync(join(root, part), join(folder, part), { recursive: true });
  }
}

/** A packaged program has no Node beside it, so its bridge runs in the program's own runtime. */
function writePackagedBridge(): string {
  const besideExecutable = join(folder, 'beside-executable');
  const [runtime, resources] =
    process.platform === 'win32' ? ['Workmosaic.exe', 'resources'] : ['Workmosaic', '../Resources'];
  writeBridgeLauncher(besideExecutable, {
    runtime,
    script: join(resources, 'app.asar.unpacked', BUNDLE_FOLDER, BRIDGE_SCRIPT),
  });
  return besideExecutable;
}

/** False when a package could not be had, or built for Electron. */
function installPackages(): boolean {
  const { name, version, patchNotesVersion, description, allowScripts } = readJson(
    join(root, 'package.json'),
  );
  const program = {
    name,
    productName: 'Workmosaic',
    version,
    patchNotesVersion,
    description,
    type: 'module',
    main: 'dist-main/desktop.js',
    dependencies: { 'better-sqlite3': versionOf('better-sqlite3') },
    optionalDependencies: { 'get-windows': versionOf('get-windows') },
    // Its own script would build it for Node.
    allowScripts: { ...allowScripts, 'better-sqlite3': false },
  };
  const wanted = JSON.stringify(program, null, 2);
  const manifest = join(folder, 'package.json');
  const isInstalled = existsSync(manifest) && readFileSync(manifest, 'utf8') === wanted;
  if (isInstalled && isBuiltForElectron()) return true;

  writeFileSync(manifest, wanted);
  const npm = ['install', '--no-audit', '--no-fund', '--loglevel=error'];
  const { status } = spawnSync('npm', npm, {
    cwd: folder,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  return status === 0 && buildForElectron();
}

const sqlite = join(folder, 'node_modules', 'better-sqlite3');

/** Takes the package's own build for this version of Electron, or makes one with Electron's headers. */
function buildForElectron(): boolean {
  const { npm_config_nodedir: _, ...env } = process.env;
  const target = ['--runtime=electron', `--target=${versionOf('electron')}`];
  const run = (script: string, ...args: string[]) =>
    spawnSync(process.execPath, [join(root, 'node_modules', script), ...args, ...target], {
      cwd: sqlite,
      stdio: 'inherit',
      env,
    });
  run('prebuild-install/bin.js');
  if (!isBuiltForElectron()) {
    run('node-gyp/bin/node-gyp.js', 'rebuild', '--release', '--dist-url=https://electronjs.org/headers');
  }
  return isBuiltForElectron();
}

/** The compiled package names the one version of its runtime that can load it. */
function isBuiltForElectron(): boolean {
  const build = join(sqlite, 'build', 'Release', 'better_sqlite3.node');
  const abi = readFileSync(join(root, 'node_modules', 'electron', 'abi_version'), 'utf8').trim();
  return existsSync(build) && readFileSync(build).includes(`node_register_module_v${abi}`);
}

function warnOfMissingBackend(): void {
  const path = join(root, 'build-values.json');
  const values = existsSync(path) ? readJson(path) : {};
  const missing = ['SUPABASE_URL', 'SUPABASE_ANON_KEY'].filter((name) => !values[name]);
  if (missing.length === 0) return;
  console.warn(
    `build-values.json gives no ${missing.join(' and no ')}: nobody can sign in to the packaged program.`,
  );
}

if (process.argv.includes('--package')) warnOfMissingBackend();
mkdirSync(folder, { recursive: true });
await buildProgram();
if (process.argv.includes('--files')) process.exit();
if (!installPackages()) {
  console.error(`
The packages could not be built for Electron; npm's messages above say why. It needs the network, to fetch them
or Electron's headers. Everything else of the program is ready in ${folder}.`);
  process.exit(1);
}
if (process.argv.includes('--package')) {
  console.log(`The program's files are ready for a packager in ${folder}.`);
  console.log(
    `Leave ${BUNDLE_FOLDER} unpacked, and put what is in ${writePackagedBridge()} beside the executable.`,
  );
} else {
  // Fetches Electron's program the first time.
  const cli = join(root, 'node_modules', 'electron', 'cli.js');
  spawn(process.execPath, [cli, folder], { stdio: 'inherit' }).on('exit', (code) => process.exit(code ?? 1));
}

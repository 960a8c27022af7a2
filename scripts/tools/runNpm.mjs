import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

const INTERRUPTS = ['SIGINT', 'SIGTERM', 'SIGHUP'];
const QUIET = ['--no-audit', '--no-fund', '--loglevel=error'];

/** Windows has it beside Node. There a shell would find it as well, but outlive an interrupt. */
function findNpm() {
  const besideNode = join(dirname(process.execPath), 'node_modules', 'npm', 'bin', 'npm-cli.js');
  // The one that runs this script. Yarn and pnpm name themselves there, and have other commands.
  const running = process.env.npm_execpath;
  if (running && basename(running).startsWith('npm')) return running;
  return existsSync(besideNode) ? besideNode : undefined;
}

/**
 * Answers whether npm did what it was asked to in a folder. If not, something above says why. An interrupt ends both.
 *
 * @param {string} folder
 * @param {string[]} wanted
 * @returns {Promise<boolean>}
 */
export function runNpm(folder, ...wanted) {
  const path = findNpm();
  const [program, first] = path ? [process.execPath, [path]] : ['npm', []];
  const npm = spawn(program, [...first, ...wanted, ...QUIET], { cwd: folder, stdio: 'inherit' });
  // Left to itself, an interrupted npm goes on for a minute, and then removes what the next start has installed.
  const interrupt = () => {
    npm.once('exit', () => process.exit(1));
    npm.kill('SIGKILL');
  };
  for (const signal of INTERRUPTS) process.on(signal, interrupt);
  return new Promise((resolve) => {
    npm.once('error', () => {
      console.error('npm was not found. It comes with Node.js: install that again, from https://nodejs.org.');
      resolve(false);
    });
    npm.once('exit', (status) => resolve(status === 0));
  }).finally(() => {
    for (const signal of INTERRUPTS) process.off(signal, interrupt);
  });
}

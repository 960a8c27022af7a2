import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

const writers = [
  [fs, ['writeSync', 'writeFileSync', 'appendFileSync']],
  [fs.promises, ['open', 'writeFile', 'appendFile']],
] as [Record<string, unknown>, string[]][];
const real = writers.map(([module, names]) => Object.fromEntries(names.map((name) => [name, module[name]])));

/**
 * Has this process refuse to write files, as a full disk would. For machines where no small disk can be mounted;
 * SQLite writes by itself and goes on.
 */
export function refuseWrites(isFull: boolean): void {
  const refuse = () => {
    throw new Error('ENOSPC: no space left on device, write');
  };
  for (const [index, [module, names]] of writers.entries()) {
    for (const name of names) module[name] = isFull ? refuse : real[index][name];
  }
  syncBuiltinESMExports();
}

import type { OsName, SystemTools } from '../platform/platform.ts';
import { runPowershell } from '../utils/runCommand.ts';
import { DISCOVERY_DEFAULTS, type ScanRoot } from './repoDiscovery.ts';

/** Fixed disks only: a share that is disconnected stalls every listing for seconds. */
const DRIVE_QUERY =
  "Get-CimInstance Win32_LogicalDisk -Filter 'DriveType=3' | ForEach-Object { $_.DeviceID }";
const TIMEOUT_MS = 10_000;

type Tools = Pick<SystemTools, 'run'>;

export async function listFixedDrives(tools: Tools): Promise<string[]> {
  const output = await runPowershell(tools, DRIVE_QUERY, { timeoutMs: TIMEOUT_MS }).catch(() => '');
  return output
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => /^[a-z]:$/i.test(line))
    .map((drive) => `${drive.toUpperCase()}\\`);
}

/** The home folder comes first, because the time may run out before the drives are searched. */
export async function scanRoots(home: string, os: OsName, tools: Tools): Promise<ScanRoot[]> {
  const drives = os === 'win32' ? await listFixedDrives(tools) : [];
  const maxDepth = DISCOVERY_DEFAULTS.DRIVE_DEPTH;
  return [{ dir: home }, ...drives.map((dir) => ({ dir, maxDepth, drive: true }))];
}

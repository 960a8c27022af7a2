import { mkdirSync, writeFileSync } from 'node:fs';
import { join, posix, win32 } from 'node:path';
import { BUNDLE_FOLDER } from '../../src/mcp/programFiles.ts';
import { LAUNCH_AGENT, LAUNCH_AGENT_LIST } from '../../src/platform/electron/launchAgent.ts';
import { BRIDGE_SCRIPT, writeBridgeLauncher } from './bridgeLauncher.ts';

/**
 * Writes what others start a packaged program by: AI clients its bridge, and a Mac the program itself. The folder stands
 * for the one of the executable, on a Mac for the bundle's `Contents`.
 *
 * A packaged program has no Node beside it, so its bridge runs in the program's own runtime.
 */
export function writePackagedLaunchers(folder: string, os: string = process.platform): void {
  const script = ['app.asar.unpacked', BUNDLE_FOLDER, BRIDGE_SCRIPT];
  if (os === 'win32') {
    const launch = { runtime: 'Workmosaic.exe', script: win32.join('resources', ...script) };
    return void writeBridgeLauncher(folder, launch, os);
  }
  // Nothing but signed code may lie beside the executable.
  const launch = { runtime: posix.join('..', 'MacOS', 'Workmosaic'), script: posix.join(...script) };
  writeBridgeLauncher(join(folder, 'Resources'), launch, os);
  const agents = join(folder, 'Library', 'LaunchAgents');
  mkdirSync(agents, { recursive: true });
  writeFileSync(join(agents, LAUNCH_AGENT_LIST), AGENT_LIST);
}

/**
 * Starts the program at login, and again when it ended with another code than 0, at most once a minute. Without
 * `Interactive` the system would slow it, and without `AbandonProcessGroup` end what is to start it anew as it quits.
 */
const AGENT_LIST = `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>Label</key><string>${LAUNCH_AGENT}</string>
  <key>BundleProgram</key><string>Contents/MacOS/Workmosaic</string>
  <key>ProgramArguments</key><array><string>Workmosaic</string><string>--agent</string></array>
  <key>RunAtLoad</key><true/>
  <key>KeepAlive</key><dict><key>SuccessfulExit</key><false/></dict>
  <key>ThrottleInterval</key><integer>60</integer>
  <key>ProcessType</key><string>Interactive</string>
  <key>AbandonProcessGroup</key><true/>
</dict>
</plist>
`;

import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { bridgeProgram, ENDED_BY_ITSELF } from '../../src/mcp/programFiles.ts';
import { replaceFileSync } from '../../src/utils/atomicFile.ts';

export const BRIDGE_SCRIPT = 'bridge.mjs';

export interface Launch {
  /** Node, or the program itself, which then runs as Node. Absolute, or relative to the launcher. */
  runtime: string;
  script: string;
}

/**
 * An update on Windows ends all processes of the program's executable, the bridges too, and AI clients don't start them
 * again. So the launcher does, minute by minute, until the update is over. A bridge that ends by itself, as it does with
 * its client, says so by its code. Windows reads the whole block before it runs it, so the update may replace this file.
 */
const keepRunning = (command: string): string =>
  [
    '@echo off',
    'setlocal',
    'set ELECTRON_RUN_AS_NODE=1',
    'for /L %%i in (1,1,99) do (',
    `  ${command} %*`,
    // It means "this code or a higher one", and a program that isn't there has a higher one.
    `  if errorlevel ${ENDED_BY_ITSELF} if not errorlevel ${ENDED_BY_ITSELF + 1} exit 0`,
    '  "%SystemRoot%\\System32\\ping.exe" -n 61 127.0.0.1 >nul',
    ')\r\n',
  ].join('\r\n');

/** Writes the program that AI clients start. They give it next to no search path, so it looks nothing up. */
export function writeBridgeLauncher(
  folder: string,
  { runtime, script }: Launch,
  os: string = process.platform,
): void {
  const isWindows = os === 'win32';
  const words = [runtime, script].map((path) => {
    if (isWindows) return `"${/^\w:|^\\\\/.test(path) ? '' : '%~dp0'}${path.replaceAll('%', '%%')}"`;
    // biome-ignore lint/suspicious/noTemplateCurlyInString: the shell's own syntax for the launcher's folder
    return `${path.startsWith('/') ? '' : '"${0%/*}"/'}'${path.replaceAll("'", `'\\''`)}'`;
  });
  const text = isWindows
    ? keepRunning(words.join(' '))
    : `#!/bin/sh\nELECTRON_RUN_AS_NODE=1 exec ${words.join(' ')} "$@"\n`;
  mkdirSync(folder, { recursive: true });
  replaceFileSync(join(folder, bridgeProgram(os)), text, {
    mode: 0o755,
    suffix: `.${process.pid}`,
  });
}

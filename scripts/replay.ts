import { join, resolve } from 'node:path';
import { playedHome } from '../src/platform/workbench/playedHome.ts';
import { defaultContext } from '../src/taskInference/connectors/connector.ts';
import { replay } from '../src/taskInference/connectors/replay.ts';

/**
 * Prints what a connector makes of a coding agent's transcripts: those of the played computer, or those in the folder
 * that `--root` names. Also `--agent SLUG`, `--files N`, `--all`, `--width N` and `--since HOURS`.
 */
const dataFolder = resolve(
  process.env.WORKBENCH_DATA ?? join(import.meta.dirname, '..', '.data', 'workbench'),
);
const os = process.env.WORKBENCH_OS === 'win32' ? 'win32' : 'darwin';
const context = defaultContext({ os, ...playedHome(os, join(dataFolder, 'home')) });

for (const line of replay(process.argv.slice(2), context, Date.now())) console.log(line);

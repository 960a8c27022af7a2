import { dirname, join } from 'node:path';
import { failed, orElse } from '@workmosaic/shared';
import { z } from 'zod';
import type { McpChannels, McpTarget } from '../../bridge/channels/mcp.ts';
import { registerHandlers } from '../../bridge/handlers.ts';
import type { ChannelRegistry, Platform } from '../../platform/platform.ts';
import { listKeyIds } from '../../teams/index.ts';
import { getDesktopRoot } from '../../utils/paths.ts';
import { mcpEndpoint } from '../endpoint.ts';
import { bridgeProgram, DEVELOPMENT_BRIDGE_FOLDER } from '../programFiles.ts';
import {
  claudeConfigPath,
  claudeDesktopInstalled,
  readClaudeConfig,
  writeClaudeConfig,
} from './claudeDesktop.ts';
import {
  buildClaudeCodeOneLiner,
  connectionIn,
  entryKeyFor,
  mergeClaudeConfig,
  type ServerEntry,
} from './clientConfig.ts';

type Computer = Pick<Platform, 'app' | 'utility'>;

/** An unknown target counts as none given, which means the person's own history. */
const Options = z
  .object({ target: z.enum(['personal', 'team']).optional() })
  .optional()
  .catch(undefined);

/** Worked out at every use, because the command's path changes when the program is moved. */
function currentEntry({ app, utility: { os } }: Computer, target: McpTarget): ServerEntry {
  const besideExecutable = dirname(app.paths.executable);
  const shipped = os === 'darwin' ? join(besideExecutable, '..', 'Resources') : besideExecutable;
  const folder = app.packaged ? shipped : join(getDesktopRoot(), DEVELOPMENT_BRIDGE_FOLDER);
  return { command: join(folder, bridgeProgram(os)), args: [mcpEndpoint(app.paths.userData, target, os)] };
}

const hasLocalTeamKey = (userDataDir: string) => orElse(() => listKeyIds(userDataDir).length > 0, false);

/** The pages ask at every focus of their window, so this only reads small local files. */
function getStatus(computer: Computer) {
  const { app } = computer;
  const text = orElse(() => readClaudeConfig(app), null);
  const statusOf = (target: McpTarget) =>
    connectionIn(text, currentEntry(computer, target), entryKeyFor(target));
  return {
    success: true as const,
    claudeDesktopInstalled: claudeDesktopInstalled(app),
    connected: statusOf('personal'),
    configPath: claudeConfigPath(app),
    ...(hasLocalTeamKey(app.paths.userData) && { team: statusOf('team') }),
  };
}

function connectClaudeDesktop(computer: Computer, target: McpTarget = 'personal') {
  const { app } = computer;
  if (!claudeDesktopInstalled(app)) return failed('not_installed');
  const merged = mergeClaudeConfig(
    readClaudeConfig(app),
    currentEntry(computer, target),
    entryKeyFor(target),
  );
  if (!merged.ok) return failed(merged.error);
  writeClaudeConfig(app, merged.text);
  return { success: true as const };
}

function getConnectInfo(computer: Computer, target: McpTarget = 'personal') {
  const entry = currentEntry(computer, target);
  const oneLiner = buildClaudeCodeOneLiner(entry, entryKeyFor(target), computer.utility.os);
  return { success: true as const, ...entry, oneLiner };
}

function answerOrFailure<Answer>(answer: () => Answer) {
  try {
    return answer();
  } catch (error) {
    return failed(error);
  }
}

export function registerMcpHandlers(registry: ChannelRegistry, { platform }: { platform: Computer }) {
  return registerHandlers<keyof McpChannels, unknown>(registry, {
    'mcp:getStatus': () => answerOrFailure(() => getStatus(platform)),
    'mcp:connectClaudeDesktop': {
      args: [Options],
      handle: (_sender, options) => answerOrFailure(() => connectClaudeDesktop(platform, options?.target)),
    },
    'mcp:getConnectInfo': {
      args: [Options],
      handle: (_sender, options) => answerOrFailure(() => getConnectInfo(platform, options?.target)),
    },
  });
}

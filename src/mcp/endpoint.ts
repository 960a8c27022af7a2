import { createHash } from 'node:crypto';
import type { McpTarget } from '../bridge/channels/mcp.ts';

/**
 * What the bridge is started with: a socket's path, or on Windows a pipe's bare name. Pipes are global to the
 * machine, so the name holds a digest of the person's folder.
 */
export function mcpEndpoint(userDataDir: string, target: McpTarget, os: string): string {
  const suffix = target === 'team' ? '-team' : '';
  if (os !== 'win32') return `${userDataDir}/mcp${suffix}.sock`;
  return `workmosaic-mcp-${createHash('sha256').update(userDataDir).digest('hex').slice(0, 16)}${suffix}`;
}

/** The prefix stays out of the argument: some shells collapse two backslashes inside quotes. */
export function listenPath(endpoint: string, os: string): string {
  return os === 'win32' ? `\\\\.\\pipe\\${endpoint}` : endpoint;
}

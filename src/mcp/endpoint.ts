import { createHash } from 'node:crypto';
import type { McpTarget } from '../bridge/channels/mcp.ts';

/**
 * The bridge's argument: a socket's path, or on Windows a pipe's bare name. Pipe names are shared by everybody at the
 * machine, so this one holds a digest of the person's folder.
 */
export function mcpEndpoint(userDataDir: string, target: McpTarget, os: string): string {
  const suffix = target === 'team' ? '-team' : '';
  if (os !== 'win32') return `${userDataDir}/mcp${suffix}.sock`;
  return `workmosaic-mcp-${createHash('sha256').update(userDataDir).digest('hex').slice(0, 16)}${suffix}`;
}

/** Adds the prefix of a pipe's path, which the bridge's argument lacks: some shells would halve its backslashes. */
export function listenPath(endpoint: string, os: string): string {
  return os === 'win32' ? `\\\\.\\pipe\\${endpoint}` : endpoint;
}

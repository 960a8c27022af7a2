import type { McpTarget } from '../../bridge/channels/mcp.ts';
import { captureEvent } from '../analytics/index.ts';

export type { McpTarget };

/** How the bridge to an AI client is started. */
export interface McpConnectInfo {
  command: string;
  args?: readonly string[];
}

/** An AI client's configuration, to be pasted. */
export const mcpConfigSnippet = (serverName: string, { command, args = [] }: McpConnectInfo): string =>
  JSON.stringify({ mcpServers: { [serverName]: { command, args } } }, null, 2);

export const captureConnectClick = (
  client: 'claude_desktop' | 'claude_code_copy' | 'other_config_opened' | 'other_config_copy',
  target: McpTarget,
  success = true,
) => captureEvent('mcp_connect_clicked', { client, target, success });

/** Whose history an AI client is connected to. */
export type McpTarget = 'personal' | 'team';

/** `stale`: the client has an entry of ours, but not the one that works now. */
export type McpConnection = 'no' | 'yes' | 'stale';

export interface McpStatus {
  claudeDesktopInstalled: boolean;
  connected: McpConnection;
  configPath: string;
  /** Only on a computer that holds a team's key. */
  team?: McpConnection;
}

export interface McpConnectInfo {
  command: string;
  args: string[];
  /** Registers the server with Claude Code, quoted for the system's shell. */
  oneLiner: string;
}

type Answer<Value = object> =
  ({ success: true; error?: undefined } & Value) | { success: false; error: string };

/** Requests about AI clients on this computer. */
export interface McpChannels {
  'mcp:getStatus': () => Answer<McpStatus>;
  /** Fails with `not_installed`, `config_unreadable` or the message of whatever else went wrong. */
  'mcp:connectClaudeDesktop': (options?: { target?: McpTarget }) => Answer;
  'mcp:getConnectInfo': (options?: { target?: McpTarget }) => Answer<McpConnectInfo>;
}

/** How the bridge to an AI client is started. */
export interface McpConnectInfo {
  command: string;
  args?: readonly string[];
}

/** What a person pastes into an AI client's configuration. */
export const mcpConfigSnippet = (serverName: string, { command, args = [] }: McpConnectInfo): string =>
  JSON.stringify({ mcpServers: { [serverName]: { command, args } } }, null, 2);

/** The items of the menu that connects an AI client. */
export const MENU_ITEM_CLASS =
  'w-full rounded-control px-2.5 py-1.5 text-left text-13 transition-colors duration-150 hover:bg-hover disabled:pointer-events-none disabled:opacity-50';

/**
 * Lets AI clients on this computer read the person's history, or a team's, over MCP. A client starts the bridge
 * (`bridge.ts`), which relays to an endpoint of the host (`host/`); that hands the bytes to a utility process
 * (`server/`), where the tools (`tools/`) read the stores. `clients/` tells the clients how to start the bridge.
 */

export { relayToEndpoint } from './bridge.ts';
export { removeTeamEntry } from './clients/claudeDesktop.ts';
export { registerMcpHandlers } from './clients/mcpHandlers.ts';
export { listenPath, mcpEndpoint } from './endpoint.ts';
export { IDLE_MS, McpHost } from './host/mcpHost.ts';
export * from './programFiles.ts';
export { serveBundle } from './server/serveBundle.ts';

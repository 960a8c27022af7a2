/** Requests about assistants and setup nudges. */
export interface SupportChannels {
  'mcp:getStatus': () => unknown;
  'mcp:connectClaudeDesktop': (opts?: unknown) => unknown;
  'mcp:getConnectInfo': (opts?: unknown) => unknown;
  'ads:uploadAccountConversion': (opts: unknown) => unknown;
  'setup:getItems': () => unknown;
  'setup:dismiss': (args?: unknown) => unknown;
  'setup:actionTaken': (args?: unknown) => unknown;
  'setup:openExtensions': () => unknown;
  'setupNudges:getState': () => unknown;
  'setupNudges:patchState': (patch: unknown) => unknown;
}

/** Requests about assistants, setup nudges and developer tools. */
export interface SupportChannels {
  'mcp:getStatus': () => unknown;
  'mcp:connectClaudeDesktop': (opts?: unknown) => unknown;
  'mcp:getConnectInfo': (opts?: unknown) => unknown;
  'ads:uploadAccountConversion': (opts: unknown) => unknown;
  'debug:simulateBlocksReset': () => unknown;
  'debug:setLastBlocksReset': (hoursAgo: number) => unknown;
  'debug:blocksStatus': () => unknown;
  'dev:isAvailable': () => unknown;
  'dev:clearAllStats': () => unknown;
  'dev:getBlocks': () => unknown;
  'dev:setBlocks': (blocksLeft: number, dailyQuota: number) => unknown;
  'dev:forceRollover': () => unknown;
  'dev:sendDailyEmailNow': () => unknown;
  'dev:resetWhatsNew': () => unknown;
  'dev:resetProductTour': () => unknown;
  'dev:resetSetupNudges': () => unknown;
  'dev:seedBrowserGap': (browser: string, gapSec: number) => unknown;
  'dev:showSetupWindow': (browser: string) => unknown;
  'setup:getItems': () => unknown;
  'setup:dismiss': (args?: unknown) => unknown;
  'setup:actionTaken': (args?: unknown) => unknown;
  'setup:openExtensions': () => unknown;
  'setupNudges:getState': () => unknown;
  'setupNudges:patchState': (patch: unknown) => unknown;
  'deltas:export': () => unknown;
}

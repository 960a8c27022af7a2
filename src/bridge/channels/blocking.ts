/** Requests about blocks, breaks, the classifier and the numbers about them. */
export interface BlockingChannels {
  'analytics:get': (period: string) => unknown;
  'analytics:getTodayFocusScoreDetails': () => unknown;
  'blocker:show': (classification: unknown) => unknown;
  'blocker:close': () => unknown;
  'blocker:getRunningApps': (triggeringAppName?: string) => unknown;
  'blocker:killApp': (pid: number, appName: string) => unknown;
  'blocker:forceKillApp': (pid: number, appName: string) => unknown;
  'blocker:takeBreak': (durationMinutes: number) => unknown;
  'blocker:allowAppTemporarily': (appName: string) => unknown;
  'blocker:openSettings': () => unknown;
  'break:getStatus': () => unknown;
  'break:end': () => unknown;
  'app:quitAndVoidStreak': () => unknown;
  'classifier:isExperimentalAIEnabled': () => unknown;
  'classifier:setExperimentalAIEnabled': (enabled: boolean) => unknown;
  'classifier:getStatus': () => unknown;
  'classifier:getAICacheDuration': () => unknown;
  'classifier:setAICacheDuration': (minutes: number) => unknown;
  'classifier:setLevel': (level: string) => unknown;
  'blocks:getStatus': () => unknown;
  'blocks:useBlock': () => unknown;
  'stats:getSnapshot': () => unknown;
  'stats:fetchRange': (range: unknown) => unknown;
  'stats:fetchPage': (page: unknown) => unknown;
  'stats:getDayBlocks': (localDate: string) => unknown;
}

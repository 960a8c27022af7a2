/** Durations in milliseconds, instants in epoch milliseconds. */
export interface AppUsage {
  name: string;
  totalTime: number;
  sessions: number;
  lastUsed: number;
}

export interface SessionData {
  /** The longest used first. */
  apps: AppUsage[];
  totalTime: number;
  currentApp: string | null;
  sessionStart: number;
  currentSessionTime: number;
}

export interface FocusChanged {
  appName: string;
  /** Always empty on macOS. */
  title: string;
  processId: number | null;
  timestamp: number;
  isInNoScanList: boolean;
}

/** Requests about the focus-time tracker and the main window. */
export interface SessionChannels {
  'session:getData': () => SessionData | null;
  'session:reset': () => SessionData | null;
  'window:requestFullscreen': () => void;
}

export interface TrackingState {
  /** The engine is stopped or being stopped. */
  stopped: boolean;
  /** Epoch milliseconds; null while no pause holds. */
  paused_until: number | null;
}

/** Requests about the timeline, its spans, the pause of tracking and the work context. */
export interface TimelineChannels {
  'tracking:getState': () => TrackingState;
  /** One of "15m", "1h", "2h" and "rest_of_day". */
  'tracking:pause': (preset: string) => TrackingState;
  'tracking:resume': () => TrackingState;
  'spans:getForBlock': (args: unknown) => unknown;
  'tasks:getLive': () => unknown;
  'tasks:rename': (args: unknown) => unknown;
  'tasks:delete': (args: unknown) => unknown;
  'tasks:runsForRange': (args: unknown) => unknown;
  'taskContext:get': () => unknown;
  'taskContext:set': (text: string) => unknown;
}

/** Requests about the timeline, its spans, the pause of tracking and the work context. */
export interface TimelineChannels {
  'tracking:getState': () => unknown;
  'tracking:pause': (preset: string) => unknown;
  'tracking:resume': () => unknown;
  'spans:getForBlock': (args: unknown) => unknown;
  'tasks:getLive': () => unknown;
  'tasks:rename': (args: unknown) => unknown;
  'tasks:delete': (args: unknown) => unknown;
  'tasks:runsForRange': (args: unknown) => unknown;
  'taskContext:get': () => unknown;
  'taskContext:set': (text: string) => unknown;
}

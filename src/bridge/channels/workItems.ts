/** Requests about work items and their links to tasks. */
export interface WorkItemsChannels {
  'workItems:linksForRange': (args: unknown) => unknown;
  'workItems:unlinkGroup': (args: unknown) => unknown;
  'workItems:getState': () => unknown;
  'workItems:connect': (args: unknown) => unknown;
  'workItems:disconnect': (args: unknown) => unknown;
  'workItems:sync': () => unknown;
}

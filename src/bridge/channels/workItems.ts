import type { DayRange, Outcome } from './outcomes.ts';

/** The work item that a row of the timeline was linked to. */
export interface WorkItemLink {
  block_id: string;
  /** Short, as the tracker shows it. */
  item_key: string;
  item_url?: string | null;
  /** What an unlink removes. */
  group_key: string;
}

/** Requests about work items and their links to tasks. */
export interface WorkItemsChannels {
  'workItems:linksForRange': (range: DayRange) => { success: boolean; links: WorkItemLink[]; error?: string };
  'workItems:unlinkGroup': (group: { groupKey: string }) => Outcome<{ changed: number }>;
  'workItems:getState': () => unknown;
  'workItems:connect': (args: unknown) => unknown;
  'workItems:disconnect': (args: unknown) => unknown;
  'workItems:sync': () => unknown;
}

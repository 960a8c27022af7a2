/**
 * The person's tickets: connecting the sources, keeping their items in files, and tying the timeline's sessions to
 * them. The store needs nothing of the running program, so another process may read through it.
 */

export { createWorkItems, type WorkItems } from './createWorkItems.ts';
export { createLinkLedger, type LinkLedger, type LinkRow } from './links/linkLedger.ts';
export type { ListedWorkItem, WorkItem } from './workItem.ts';
export { createWorkItemStore, type Snapshot, type WorkItemStore } from './workItemStore.ts';
export { registerWorkItemsHandlers } from './workItemsHandlers.ts';

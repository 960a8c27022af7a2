/**
 * The person's tickets: connecting the sources, keeping their items in files, and tying the timeline's sessions to
 * them. The store needs nothing of the running program, so another process may read through it.
 */

export { createWorkItems, type WorkItems } from './createWorkItems.ts';
export type { ListedTicket, Ticket } from './ticket.ts';
export { createWorkItemStore } from './workItemStore.ts';
export { registerWorkItemsHandlers } from './workItemsHandlers.ts';

/** What one block of the timeline is made of, in a dialog, and the corrections that a person makes there. */
export { TaskBlockDetailDialog } from './TaskBlockDetailDialog.tsx';
export type { TicketLink } from './TicketChip.tsx';

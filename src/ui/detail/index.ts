/** The dialog with a block's content and its corrections. */
export { TaskBlockDetailDialog } from './TaskBlockDetailDialog.tsx';
export type { TicketLink } from './TicketChip.tsx';
